/*
 * Writes debug copies of buffers below the dump root and supplies names for them: the picture's
 * title, or a formatted time when the title leaves nothing to use.
 */
#include "encode/EncodeDump.h"

#include <pictral/VYNDump.h>

#include "base/VYNPlatform.h"
#include "base/VYNText.h"

#include <cstdarg>
#include <cstdio>

namespace android {

std::string dumpTime() {
    char time[16];
    getFormatTime(time);
    return time;
}

std::string dumpTitle(const PictralData& data) {
    const std::string title = fileNamePart(data.param("picture_title"));
    return title.empty() ? dumpTime() : title;
}

std::string dumpBytes(const void* bytes, size_t size, const char* name, ...) {
    char file[256];
    va_list arguments;
    va_start(arguments, name);
    vsnprintf(file, sizeof(file), name, arguments);
    va_end(arguments);
    const std::string path = std::string(VYNDump::getDumpPath()) + file;
    // Keeps everything up to the last slash, so a name may bring its own subfolders.
    VYNDump::createDumpDirectory(path.substr(0, path.rfind('/') + 1));
    VYNDump::dumpImage(path.c_str(), bytes, size);
    return path;
}

}  // namespace android
