#pragma once

#include <string>

struct QuillExtFile;
struct QuillExtWriter;

namespace android {

// Appends tagged data blocks behind a finished picture, in the picture's own buffer.
class FileExtender {
public:
    FileExtender(unsigned char* data, int capacity, int dataLength);
    ~FileExtender();  // ends an unfinished write
    FileExtender(const FileExtender&) = delete;
    FileExtender& operator=(const FileExtender&) = delete;

    int setExtensionTag(const std::string& tag);
    int setExtensionData(const std::string& key, unsigned char* data, unsigned long size);
    unsigned long endWriteExtendsionData();  // end position; 0 without a write

private:
    QuillExtFile* mFile = nullptr;
    QuillExtWriter* mWriter = nullptr;
};

}  // namespace android
using android::FileExtender;
