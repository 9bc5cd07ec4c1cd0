#pragma once

// The phone's offline camera: the image hardware of its camera, run on buffers that clients hand over. It does real
// work on real pixels, on a thread of its own, and misbehaves when a test asks for it.

#include <aidl/vendor/qti/hardware/camera/offlinecamera/OfflineSessionConfigureInfo.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace standin {

class OfflineCamera {
public:
    enum Reply {
        IN_ORDER,       // a request's metadata, then its buffers
        TOGETHER,       // both in one call
        BUFFERS_FIRST,  // then the metadata
        TWICE,          // the buffers once more
        METADATA_ONLY,
        NONE
    };
    struct Manners {
        Reply reply = IN_ORDER;
        int delayMs = 0;                                    // before the answer
        bool failsBuffers = false;                          // gives them back with an error
        bool isIdle = false;                                // says that it's done, and writes nothing
        bool givesOthers = false;                           // gives back buffers that nobody handed over
        bool damagesMetadata = false;                       // a byte too many
        std::optional<uint32_t> jpegLength = std::nullopt;  // what it says of a JPEG's length
        int asksForBuffers = 0;                             // of the client's making; it gives back all but one
        bool dies = false;                                  // instead of answering
    };
    enum Call { OPEN, CONFIGURE, REQUEST };

    explicit OfflineCamera(int afterMs = 0);  // the phone has it; it answers that much later
    ~OfflineCamera();                         // the phone never had it
    OfflineCamera(const OfflineCamera&) = delete;
    OfflineCamera& operator=(const OfflineCamera&) = delete;

    // What its metadata have beside the standard tags: names with ids, whose types are known once this was asked.
    static std::vector<std::pair<std::string, uint32_t>> vendorTags();

    // All of these may be called at any time from any thread.
    void die();                                             // not another word
    void start(int afterMs = 0);                            // anew, after its death
    void behave(const Manners& manners, int requests = 1);  // at the next requests
    void refuse(Call call, int times = 1);
    void restartFrameNumbers(bool withEachSession);
    void sensor(int whiteLevel, int mosaic);  // 1023 and 0 at start; the mosaic as cameras name it, 0 for RGGB
    // A further tag of all results. Its type must be known.
    template <class T>
    void addToResults(uint32_t tag, const std::vector<T>& values) {
        addBytes(tag, values.data(), values.size() * sizeof(T), values.size());
    }
    void finish();  // waits until every request so far is answered, or never will be

    // What clients asked of it, since the beginning.
    struct Request {
        ::aidl::vendor::qti::hardware::camera::offlinecamera::OfflineSessionConfigureInfo configuration;
        std::vector<std::pair<int32_t, int64_t>> inputs, outputs;  // stream and buffer ids
        std::vector<uint8_t> metadata;                             // of the first input
        int32_t frameNumber = 0;
    };
    struct Counts {
        int sessions = 0, openSessions = 0, configurations = 0, registered = 0, jpegs = 0;
    };
    std::vector<Request> requests() const;
    Counts counts() const;

private:
    void addBytes(uint32_t tag, const void* data, size_t bytes, size_t count);

    class Service;
    class Session;
    struct Books;

    const std::shared_ptr<Books> mBooks;  // shared with every service that was started
};

}  // namespace standin
