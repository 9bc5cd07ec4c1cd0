// Native windows: a list of buffers for the producer and the queued frames for the test. Nothing ever blocks.

#include <system/window.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <list>
#include <memory>
#include <mutex>
#include <type_traits>
#include <utility>
#include <vector>

#include "standin.h"

namespace {

struct Release {
    void operator()(AHardwareBuffer* buffer) const { AHardwareBuffer_release(buffer); }
};
using Reference = std::unique_ptr<AHardwareBuffer, Release>;

// Takes a further reference, which the result gives back when destroyed, so both owners can go in
// any order.
Reference share(const Reference& buffer) {
    AHardwareBuffer_acquire(buffer.get());
    return Reference(buffer.get());
}

}  // namespace

struct ANativeWindowBuffer {
    // DEQUEUED means that the producer has the buffer. HELD means that it was queued while the
    // window holds frames; it cannot be dequeued again until holdFrames(window, false).
    enum State { FREE, DEQUEUED, HELD };

    Reference memory;
    State state = FREE;
};

struct ANativeWindow {
    // The first reference belongs to whoever called newWindow and is given back with
    // ANativeWindow_release.
    std::atomic<int> references = 1;

    std::mutex mutex;  // over all that follows
    int api = 0;       // 0: not connected
    size_t count = 3;
    // What new buffers are allocated with. A change takes effect at the next dequeue and leaves
    // buffers that are already out as they are.
    AHardwareBuffer_Desc wanted = {0, 0, 1, 0, AHARDWAREBUFFER_USAGE_CPU_WRITE_OFTEN, 0, 0, 0};
    standin::Frame next = {};                // without buffer: what the queued frames are given
    // A list, because the producer holds addresses of its elements while others are added, erased
    // and moved.
    std::list<ANativeWindowBuffer> buffers;  // the longest unused first

    bool holds = false;
    std::vector<standin::Frame> frames;
    // Frames carry bare pointers; these references keep the memory valid even when a disconnect
    // has cleared the list of buffers.
    std::vector<Reference> queued, taken;  // of the buffers in frames, and in those that takeFrames gave last
};

namespace {

using State = ANativeWindowBuffer::State;

// What gives no result of its own succeeds.
template <class Change>
int change(ANativeWindow* window, Change apply) {
    if (!window) return -EINVAL;
    std::lock_guard lock(window->mutex);
    // Asks for the type that apply would return without running it, so setters need no return of
    // their own.
    if constexpr (std::is_void_v<decltype(apply(*window))>) {
        apply(*window);
        return 0;
    } else {
        return apply(*window);
    }
}

bool fits(const ANativeWindowBuffer& buffer, const AHardwareBuffer_Desc& wanted) {
    AHardwareBuffer_Desc is;
    AHardwareBuffer_describe(buffer.memory.get(), &is);
    return is.width == wanted.width && is.height == wanted.height && is.format == wanted.format &&
           is.usage == wanted.usage;
}

int addBuffer(ANativeWindow& window) {
    // Dequeued and held buffers count as well. Where a caller might expect to wait for one, it
    // gets the error at once.
    if (window.buffers.size() >= window.count) return -ETIMEDOUT;
    AHardwareBuffer* memory = nullptr;
    const int result = AHardwareBuffer_allocate(&window.wanted, &memory);
    if (result == 0) window.buffers.push_back({Reference(memory)});
    return result;
}

int dequeue(ANativeWindow& window, ANativeWindowBuffer** out) {
    if (!window.api) return -ENODEV;
    auto& buffers = window.buffers;
    // Free buffers of a former size, format or usage go first, which makes room under the count.
    // With three free ones of 640x480 and 800x600 now wanted, all three are erased and one new one
    // is allocated.
    std::erase_if(buffers, [&](const auto& it) { return it.state == State::FREE && !fits(it, window.wanted); });
    // The first free one is the longest unused, since takeBack moves buffers to the end.
    auto unused = std::ranges::find(buffers, State::FREE, &ANativeWindowBuffer::state);
    if (unused == buffers.end()) {
        if (const int result = addBuffer(window)) return result;
        unused = std::prev(buffers.end());
    }
    unused->state = State::DEQUEUED;
    *out = &*unused;
    return 0;
}

// Takes a dequeued buffer back, or gives null: the address may be one of a buffer that a disconnect has freed.
ANativeWindowBuffer* takeBack(ANativeWindow& window, const ANativeWindowBuffer* buffer) {
    // Only addresses are compared; the given pointer is not followed, as it may point to freed
    // memory.
    const auto found = std::ranges::find_if(
        window.buffers, [&](const auto& it) { return &it == buffer && it.state == State::DEQUEUED; });
    if (found == window.buffers.end()) return nullptr;
    // Splicing moves the node and not its content, so the iterator and the producer's address stay
    // valid.
    window.buffers.splice(window.buffers.end(), window.buffers, found);
    found->state = State::FREE;
    return &*found;
}

int queue(ANativeWindow& window, const ANativeWindowBuffer* buffer) {
    ANativeWindowBuffer* back = takeBack(window, buffer);
    if (!back) return -EINVAL;
    // takeBack has just made it free; while frames are held it must not be dequeued and
    // overwritten.
    if (window.holds) back->state = State::HELD;
    // A copy of the settings: timestamp, transform and data space stay for later frames until they
    // are set again.
    window.frames.push_back(window.next);
    window.frames.back().buffer = back->memory.get();
    window.queued.push_back(share(back->memory));
    return 0;
}

void closeFence(int fence) {
    if (fence >= 0) close(fence);
}

}  // namespace

extern "C" {

void ANativeWindow_acquire(ANativeWindow* window) { ++window->references; }

void ANativeWindow_release(ANativeWindow* window) {
    // The decrement and the test are one atomic step, so only one of several threads sees 0 and
    // deletes.
    if (--window->references == 0) delete window;
}

int32_t ANativeWindow_setBuffersGeometry(ANativeWindow* window, int32_t width, int32_t height, int32_t format) {
    // Checked before the casts, which would turn -1 into 4294967295.
    if (width < 0 || height < 0) return -EINVAL;
    return change(window, [=](ANativeWindow& it) {
        it.wanted.width = static_cast<uint32_t>(width);
        it.wanted.height = static_cast<uint32_t>(height);
        it.wanted.format = static_cast<uint32_t>(format);
    });
}

int ANativeWindow_setBufferCount(ANativeWindow* window, size_t count) {
    // A lower count frees nothing; it only stops new buffers from being allocated.
    return change(window, [=](ANativeWindow& it) { it.count = count; });
}

int ANativeWindow_setUsage(ANativeWindow* window, uint64_t usage) {
    return change(window, [=](ANativeWindow& it) { it.wanted.usage = usage; });
}

int ANativeWindow_setBuffersTimestamp(ANativeWindow* window, int64_t nanoseconds) {
    return change(window, [=](ANativeWindow& it) { it.next.timestamp = nanoseconds; });
}

int native_window_set_buffers_transform(ANativeWindow* window, int transform) {
    return change(window, [=](ANativeWindow& it) { it.next.transform = transform; });
}

int native_window_set_buffers_data_space(ANativeWindow* window, android_dataspace_t dataspace) {
    return change(window, [=](ANativeWindow& it) { it.next.dataspace = dataspace; });
}

int native_window_api_connect(ANativeWindow* window, int api) {
    return change(window, [=](ANativeWindow& it) {
        // One producer at a time. 0 is refused because it is the mark for not connected.
        if (it.api || !api) return -EINVAL;
        it.api = api;
        return 0;
    });
}

int native_window_api_disconnect(ANativeWindow* window, int api) {
    return change(window, [=](ANativeWindow& it) {
        if (!it.api || it.api != api) return -EINVAL;
        it.api = 0;
        // Buffers still dequeued go too, so the producer's pointers end here; queueing or
        // cancelling one later gives -EINVAL.
        it.buffers.clear();
        return 0;
    });
}

int ANativeWindow_dequeueBuffer(ANativeWindow* window, ANativeWindowBuffer** out, int* fence) {
    if (!out || !fence) return -EINVAL;
    const int result = change(window, [=](ANativeWindow& it) { return dequeue(it, out); });
    // -1 means that there is nothing to wait for. After a failure the caller's fence variable is
    // untouched.
    if (result == 0) *fence = -1;
    return result;
}

int ANativeWindow_queueBuffer(ANativeWindow* window, ANativeWindowBuffer* buffer, int fence) {
    // The fence is taken over in every case, even when the call then fails, so the caller must not
    // close it again.
    closeFence(fence);
    return change(window, [=](ANativeWindow& it) { return queue(it, buffer); });
}

int ANativeWindow_cancelBuffer(ANativeWindow* window, ANativeWindowBuffer* buffer, int fence) {
    closeFence(fence);
    // The buffer becomes free without a frame, even while the window holds frames.
    return change(window, [=](ANativeWindow& it) { return takeBack(it, buffer) ? 0 : -EINVAL; });
}

AHardwareBuffer* ANativeWindowBuffer_getHardwareBuffer(ANativeWindowBuffer* buffer) { return buffer->memory.get(); }

}  // extern "C"

namespace standin {

ANativeWindow* newWindow() { return new ANativeWindow; }

void holdFrames(ANativeWindow* window, bool hold) {
    std::lock_guard lock(window->mutex);
    // With a count of 3, three frames queued while holding leave no free buffer, and the next
    // dequeue gives -ETIMEDOUT. Ending the hold frees them all.
    window->holds = hold;
    if (hold) return;
    for (auto& buffer : window->buffers)
        if (buffer.state == State::HELD) buffer.state = State::FREE;
}

std::vector<Frame> takeFrames(ANativeWindow* window) {
    std::lock_guard lock(window->mutex);
    // Gives up the references of the frames taken before, so a frame's buffer is sure to last only
    // until the next takeFrames or the end of the window, unless the test acquires it.
    window->taken = std::exchange(window->queued, {});
    return std::exchange(window->frames, {});
}

}  // namespace standin
