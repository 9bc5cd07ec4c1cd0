#pragma once

#include <pictral/PictralData.h>

#include <future>
#include <memory>
#include <optional>

namespace android {

// The watermark that the client draws while the algorithms work on a quick picture. An answer that nobody waits for any
// more is released when it comes.
class QuickWatermark {
public:
    // Asks the client, when the picture wants a watermark. The work lasts until the client has answered.
    QuickWatermark(PictralData& record, std::shared_ptr<void> work);
    ~QuickWatermark();
    QuickWatermark(const QuickWatermark&) = delete;
    QuickWatermark& operator=(const QuickWatermark&) = delete;

    bool isAsked() const { return mAnswer.valid(); }
    // Waits for some seconds. The caller releases the description's blocks.
    std::optional<slogan_info_v> take();

private:
    std::shared_ptr<void> mWork;
    std::future<slogan_info_v> mAnswer;
};

}  // namespace android
using android::QuickWatermark;
