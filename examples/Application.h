#pragma once

// The application as the library sees it: objects behind numbers, reached by requests from any thread.

#include <pictral/AppTransactions.h>
#include <pictral/VYNRecords.h>

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

class Application {
public:
    struct Bitmap {
        int width, height;
        std::vector<uint8_t> pixels;  // red, green, blue, and one byte without a meaning
    };

    Application();  // one at a time
    ~Application();

    int64_t add(Bitmap bitmap);
    int64_t add(const void* pointer);  // what the library finds behind metadata and buffers
    const Bitmap& bitmap(int64_t number) { return mBitmaps.at(number); }
    const std::vector<uint8_t>& array(int64_t number) { return mArrays.at(number); }

    // A command; the answer is what the library says.
    android::TransactMap send(android::AppCommand command, android::TransactMap in);

    // Called with each capture's result, on a thread of the library.
    std::function<void(const android::TransactMap& result)> onCapture;

    std::string onLoan() const;  // what the library still holds: "" at a good end

private:
    static int answer(android::JNIAction action, android::TransactMap* request, android::TransactMap* reply);
    static int receive(int code, android::TransactMap& request, android::TransactMap& reply);

    mutable std::mutex mMutex;  // over what follows
    int64_t mLastNumber = 0;
    int mGlobalRefs = 0, mLockedBitmaps = 0;
    std::map<int64_t, Bitmap> mBitmaps;
    std::map<int64_t, std::vector<uint8_t>> mArrays;
    std::map<int64_t, const void*> mPointers;
};
