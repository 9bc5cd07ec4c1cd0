// Damaged streams, small rooms and round trips of the BINC compressor. Needs the packages clang and libclang-rt-dev. Build
// and run at the project's root:
//   clang++ -std=c++20 -g -O1 -funsigned-char -fsanitize=fuzzer,address,undefined -DBINC_FUZZER_ALONE -Iinclude -Isrc
//       tests/fuzz/BincFuzzer.cc src/encode/Binc*.cpp -o binc_fuzzer
//   ./binc_fuzzer -close_fd_mask=1 -max_len=2048 tests/data/binc

#include <pictral/Binc.h>
#include <pictral/VYNCoreLog.h>

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <vector>

#ifdef BINC_FUZZER_ALONE
int vynlog::platformLine(int, const char*, const char*, ...) { return 0; }
#endif

namespace {

using Bytes = std::vector<unsigned char>;  // of the exact size, so that the sanitiser sees the first byte beyond it

// What a caller does: ask for the length, make room, decompress.
void readStream(const Bytes& stream, int room) {
    Bytes out(room);
    int length = room;
    if (decompress(stream.data(), static_cast<int>(stream.size()), out.data(), &length) == 0 && length > room) abort();
}

void roundTrip(const Bytes& data, int room) {
    Bytes stream(room);
    int length = room;
    if (compress(data.data(), static_cast<int>(data.size()), stream.data(), &length) != 0) return;
    if (length > room) abort();
    stream.resize(length);
    Bytes back(data.size());
    int backLength = static_cast<int>(back.size());
    if (decompress(stream.data(), length, back.data(), &backLength) != 0) abort();
    if (backLength != static_cast<int>(data.size()) || back != data) abort();
}

}  // namespace

// The first two bytes choose the room, the highest bit of them the direction.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 2) return 0;
    const int choice = data[0] | data[1] << 8, room = choice & 0x7FFF;
    const Bytes rest(data + 2, data + size);
    if (choice & 0x8000)
        roundTrip(rest, room);
    else
        readStream(rest, room);
    return 0;
}
