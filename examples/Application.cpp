/*
 * Plays the application's side for a library that asks for objects through callbacks. Bitmaps,
 * pointers and arrays are kept under numbers, and requests and replies carry those numbers and
 * addresses as decimal text. send passes a command on; while the application exists, the library's
 * questions arrive in answer and its captures in receive. The counts of references and locked
 * bitmaps show what has not been given back.
 */
#include "Application.h"

#include <cstdlib>
#include <utility>

using namespace android;

namespace {

// The callbacks are static and get no object, so they find theirs here. That allows one
// application at a time.
Application* g_application = nullptr;
constexpr char kEnvironment[] = "1";  // the application's own text for a thread

// A missing key or index counts as 0. Looking up a missing key also adds an empty entry to the
// map.
int64_t number(TransactMap& map, const char* key, size_t i = 0) {
    const std::vector<std::string>& values = map[key];
    return i < values.size() ? atoll(values[i].c_str()) : 0;
}
std::string text(const void* address) { return std::to_string(reinterpret_cast<intptr_t>(address)); }

}  // namespace

Application::Application() {
    // Set before the callbacks are registered, since they use it without a check; the destructor
    // goes the other way round.
    g_application = this;
    setRequestActionCallback(answer);
    setOnTransactCallback(receive);
}

Application::~Application() {
    setRequestActionCallback(nullptr);
    setOnTransactCallback(nullptr);
    g_application = nullptr;
}

int64_t Application::add(Bitmap bitmap) {
    const std::lock_guard lock(mMutex);
    // Bitmaps, pointers and arrays draw from the same counter, so a number stands for one object
    // among all three.
    mBitmaps.emplace(++mLastNumber, std::move(bitmap));
    return mLastNumber;
}

int64_t Application::add(const void* pointer) {
    const std::lock_guard lock(mMutex);
    mPointers[++mLastNumber] = pointer;
    return mLastNumber;
}

// Empty when every reference and lock has been returned.
std::string Application::onLoan() const {
    const std::lock_guard lock(mMutex);
    if (mGlobalRefs == 0 && mLockedBitmaps == 0) return "";
    return std::to_string(mGlobalRefs) + " objects, " + std::to_string(mLockedBitmaps) + " bitmaps";
}

// mMutex is not held here, so answer can take it when the library asks something during the
// command.
TransactMap Application::send(AppCommand command, TransactMap in) {
    in["jni_callback_env"] = {kEnvironment};
    TransactMap out;
    onTransact(command, in, out);
    return out;
}

int Application::receive(int code, TransactMap& request, TransactMap&) {
    // Runs without mMutex, so onCapture may call add.
    if (code == TRANSACTION_TO_VISTREL_CALLBACK_CAPTURE && g_application->onCapture) g_application->onCapture(request);
    return 0;
}

int Application::answer(JNIAction action, TransactMap* requested, TransactMap* replied) {
    TransactMap none, unused;
    // Either map may be null; an empty one then takes its place, and what is written to it is
    // dropped.
    TransactMap &request = requested ? *requested : none, &reply = replied ? *replied : unused;
    Application& self = *g_application;
    const std::lock_guard lock(self.mMutex);
    // An unknown number gives the address 0 as text.
    const auto pointerBehind = [&](const char* key) {
        const auto found = self.mPointers.find(number(request, key));
        return text(found == self.mPointers.end() ? nullptr : found->second);
    };
    const auto bitmap = self.mBitmaps.find(number(request, "jni_data_bitmap_object"));
    switch (action) {
        case JNI_ACTION_GET_METADATA:
            reply["jni_reply_camerametadata_ptr"] = {pointerBehind("jni_data_camerametadata_object")};
            break;
        case JNI_ACTION_GET_HARDWARE_BUFFER:
            reply["jni_reply_hardwarebuffer_ptr"] = {pointerBehind("jni_data_hardwarebuffer_object")};
            break;
        case JNI_ACTION_NEW_GLOBAL_REF:
            ++self.mGlobalRefs;
            // The reference is the object's own text; only the count changes.
            reply["jni_reply_global_reference"] = request["jni_data_global_reference_object"];
            break;
        case JNI_ACTION_DELETE_GLOBAL_REF:
            --self.mGlobalRefs;
            break;
        case JNI_ACTION_ATTACH_THREAD:
            reply["jvm_thread_info_env"] = {kEnvironment};
            reply["jvm_thread_isJvmThread"] = {"false"};
            break;
        case JNI_ACTION_DETACH_THREAD:
            reply["errorCode"] = {"succeed"};
            break;
        case JNI_ACTION_NEW_ARRAY: {
            // The request holds the address as a number. The bytes are copied, so the array does
            // not depend on the sender's memory afterwards.
            const auto* bytes = reinterpret_cast<const uint8_t*>(number(request, "jni_data_array"));
            self.mArrays[++self.mLastNumber].assign(bytes, bytes + number(request, "jni_data_array_size"));
            reply["jni_reply_array_object"] = {std::to_string(self.mLastNumber)};
            break;
        }
        case JNI_ACTION_NEW_BITMAP: {
            const int width = static_cast<int>(number(request, "jni_data_bitmap_info"));
            const int height = static_cast<int>(number(request, "jni_data_bitmap_info", 1));
            // Four bytes for each pixel, all 0 at first; size_t keeps large sizes from overflowing
            // an int.
            self.mBitmaps[++self.mLastNumber] = {width, height, std::vector<uint8_t>(size_t{4} * width * height)};
            reply["jni_reply_bitmap_object"] = {std::to_string(self.mLastNumber)};
            break;
        }
        case JNI_ACTION_LOCK_BITMAP:
            // An unknown bitmap gets no reply and is not counted as locked.
            if (bitmap == self.mBitmaps.end()) break;
            ++self.mLockedBitmaps;
            reply["jni_reply_bitmap_rgba"] = {text(bitmap->second.pixels.data())};
            break;
        case JNI_ACTION_UNLOCK_BITMAP:
            --self.mLockedBitmaps;
            break;
        case JNI_ACTION_GET_BITMAP_INFO:
            if (bitmap == self.mBitmaps.end()) break;
            // The third value is the length of a row in bytes: 2560 for a width of 640.
            reply["jni_reply_bitmap_info"] = {std::to_string(bitmap->second.width),
                                              std::to_string(bitmap->second.height),
                                              std::to_string(4 * bitmap->second.width), "1"};
            break;
        default:
            break;  // it has nothing to say
    }
    return 0;
}
