// Everything that a phone does on a busy day, at the same time: nothing waits for ever, and nothing is left.

#include "client/PreviewClient.h"
#include "client/StoredCaptures.h"
#include "fixtures/TestAlgos.h"

#include "OfflineCamera.h"

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <thread>
#include <vector>

namespace {

// Runs captures while two more threads keep the preview and single bitmaps going. Leaks show as a
// difference between rounds, in counts read from /proc/self.
class BusyDay : public StoredCaptures, protected PreviewClient {
protected:
    BusyDay() : StoredCaptures(false) {
        // Written before open(), so that what open() starts can already find it.
        phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config",
                   R"({"com.kelmar.vyn.support.hw_jpeg": {"type": "int", "value": [1]}})");
        open();
    }
    // The iterator's own descriptor is counted too, equally in each call, so comparing two counts
    // stays fair.
    static size_t descriptors() {
        return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), std::filesystem::directory_iterator());
    }
    static size_t threads() {
        return std::distance(std::filesystem::directory_iterator("/proc/self/task"),
                             std::filesystem::directory_iterator());
    }

    standin::OfflineCamera camera;
};

TEST_F(BusyDay, LeavesNothingBehind) {
    constexpr int kCaptures = 12;
    createPreview();
    init();
    size_t openFiles = 0, runningThreads = 0;
    // Runs on over the rounds. Because kCaptures is even, each round begins with an odd identity
    // (1, 13, 25), so odd ones are live and even ones stored; the FINISH below relies on that.
    int64_t identity = 0;
    for (int round = 0; round < 3; ++round) {
        std::atomic<bool> isDone{false};
        std::atomic<int> frames{0}, bitmaps{0};
        std::thread preview([&] {
            for (int frame = 1; !isDone; ++frame, ++frames) show(frame);
        });
        std::thread singleImages([&] {
            std::vector<uint8_t> pixels(64 * 48 * 4, 90);
            buffer_info_t bitmap{};
            bitmap.data = pixels.data();
            bitmap.width = 64;
            bitmap.height = 48;
            bitmap.stride = 64 * 4;
            while (!isDone) {
                KV answer;
                EXPECT_EQ(camVynProcessBitmap(bitmap, {{"capture_algo_list", "[vyn_algo_bokeh]"}}, nullptr, answer), 0);
                ++bitmaps;
                std::this_thread::yield();
            }
        });

        // Live captures and stored ones take turns, while the stored ones are also processed.
        std::vector<int64_t> expected, pictures;
        // Each turn waits for a result before the next capture begins.
        for (int i = 0; i < kCaptures; ++i) {
            expected.push_back(++identity);
            if (i % 2 == 0) {
                take(identity, 2);
            } else {
                store(identity, 2);
                command(START, id(identity));
            }
            for (const Result& picture : results(1)) {
                EXPECT_EQ(picture.message, PICTURE);
                pictures.push_back(picture.identity);
                if (picture.identity % 2 == 0) command(FINISH, id(picture.identity));
            }
        }
        // After its timeout results(1) still returns a filler with identity -1, so this loop ends
        // and the comparison below fails.
        while (pictures.size() < expected.size())
            for (const Result& picture : results(1)) pictures.push_back(picture.identity);
        // Pictures may come in another order than their captures; a lost or doubled one still
        // shows.
        std::sort(pictures.begin(), pictures.end());
        EXPECT_EQ(pictures, expected);
        settle();
        isDone = true;
        // Both threads use locals of this round by reference, so they must end before it does.
        preview.join();
        singleImages.join();
        EXPECT_GT(frames, 0);
        EXPECT_GT(bitmaps, 0);

        // The first round is not measured, as it also makes what is made once and kept. With 40
        // files open after the second round, the third may end with 42 at most.
        if (round == 1) {
            openFiles = descriptors();
            runningThreads = threads();
        } else if (round == 2) {
            EXPECT_LE(descriptors(), openFiles + 2);
            EXPECT_LE(threads(), runningThreads + 2);
        }
    }
    EXPECT_EQ(number(), 0);
}

}  // namespace
