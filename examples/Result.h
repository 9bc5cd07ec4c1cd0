#pragma once

#include "Options.h"

#include <pictral/PictralApi.h>

#include <cstdint>
#include <functional>
#include <future>
#include <string>
#include <vector>

// What a capture brings.
struct Result {
    std::vector<uint8_t> file;  // the picture
    bool isRaw = false;         // it stands in a RawFile
    int width = 0, height = 0;
    std::string times;   // "name:milliseconds", separated by commas
    std::string errors;  // of algorithms that failed; the others have run

    bool hasPicture() const { return !file.empty(); }
};

// The library writes a raw picture into a file of the client: into one in memory, since an older picture of that name
// stays until this one is whole.
class RawFile {
public:
    RawFile();
    ~RawFile();
    RawFile(const RawFile&) = delete;
    RawFile& operator=(const RawFile&) = delete;

    std::string descriptor() const;  // a new one, which the library closes
    std::vector<uint8_t> content() const;

private:
    const int mFile;
};

std::string find(const KV& params, const std::string& key);

// Of message 0 or 7. The picture is copied: it is only there until the data callback returns.
Result readResult(int type, const callback_data_t& data);

// The data callback for one capture.
void onResult(int type, const std::vector<callback_data_t>& results, void*, const KV&);
Result waitForResult();                      // and shows that something goes on
Result waitFor(std::future<Result> result);  // the same for another one
// The same for whatever the function waits for, a second at most each time; it says whether that has come.
void showProgress(const std::function<bool()>& wait);

// Writes the picture and says where; false with a message when there is none.
bool report(const Result& result, const Options& options);
