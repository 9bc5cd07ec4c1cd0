// The client's side of the offline camera: what stands between a caller and the service of another process.

#include <aidl/vendor/qti/hardware/camera/offlinecamera/IOfflineCameraService.h>

#include <sstream>

#include "Shared.h"

using aidl::android::hardware::camera::device::Stream;
using aidl::android::hardware::camera::device::StreamBuffer;
using aidl::android::hardware::common::NativeHandle;
using namespace aidl::vendor::qti::hardware::camera::offlinecamera;
using Callback = std::shared_ptr<IOfflineCameraCallback>;

namespace {

// Neither a call to a dead service nor one during which it dies gives anything.
template <class Call>
ndk::ScopedAStatus whileAlive(const ndk::SpAIBinder& binder, const Call& call) {
    // The call goes straight to an object that the proxy keeps alive, not through the binder, so
    // it would still work after the service's death. Only this question makes the death visible to
    // the caller.
    if (!AIBinder_isAlive(binder.get())) return ndk::ScopedAStatus::fromStatus(STATUS_DEAD_OBJECT);
    ndk::ScopedAStatus status = call();
    // A death during the call replaces even a good status. What the call has done by then is not
    // undone, and results it has written through pointers stay written.
    if (!AIBinder_isAlive(binder.get())) return ndk::ScopedAStatus::fromStatus(STATUS_DEAD_OBJECT);
    return status;
}

// Holds the binder of the service that opened the session, not one of its own, so that all
// sessions fail from the moment their service is dead.
class SessionProxy : public IOfflineCameraSession {
public:
    SessionProxy(ndk::SpAIBinder binder, std::shared_ptr<IOfflineCameraSession> session)
        : mBinder(std::move(binder)), mSession(std::move(session)) {}

    ndk::ScopedAStatus configureOfflineStreams(const OfflineSessionConfigureInfo& info) override {
        return whileAlive(mBinder, [&] { return mSession->configureOfflineStreams(info); });
    }
    ndk::ScopedAStatus processOfflineRequest(const std::vector<OfflineRequestInfo>& requests,
                                             int32_t* frameNumber) override {
        // The pointer is handed on as it is, so frameNumber may be written even when the status is
        // STATUS_DEAD_OBJECT. Callers have to look at the status first.
        return whileAlive(mBinder, [&] { return mSession->processOfflineRequest(requests, frameNumber); });
    }
    ndk::ScopedAStatus closeOfflineSession() override {
        return whileAlive(mBinder, [&] { return mSession->closeOfflineSession(); });
    }

private:
    const ndk::SpAIBinder mBinder;
    const std::shared_ptr<IOfflineCameraSession> mSession;
};

// Stands before the real service object and passes each call through whileAlive. Sessions get the
// same treatment because openOfflineSession wraps them too.
class ServiceProxy : public IOfflineCameraService {
public:
    ServiceProxy(ndk::SpAIBinder binder, std::shared_ptr<IOfflineCameraService> service)
        : mBinder(std::move(binder)), mService(std::move(service)) {}

    ndk::ScopedAStatus getSupportedOpModes(std::vector<int32_t>* modes) override {
        return whileAlive(mBinder, [&] { return mService->getSupportedOpModes(modes); });
    }
    ndk::ScopedAStatus registerClient(int32_t client, const Callback& callback) override {
        return whileAlive(mBinder, [&] { return mService->registerClient(client, callback); });
    }
    ndk::ScopedAStatus unRegisterClient(int32_t client) override {
        return whileAlive(mBinder, [&] { return mService->unRegisterClient(client); });
    }
    ndk::ScopedAStatus openOfflineSession(const std::string& name, const Callback& callback,
                                          std::shared_ptr<IOfflineCameraSession>* session) override {
        // Received in a local first: the caller must not get the bare session, whose calls would
        // go on working after the service has died.
        std::shared_ptr<IOfflineCameraSession> opened;
        auto status = whileAlive(mBinder, [&] { return mService->openOfflineSession(name, callback, &opened); });
        // Without success the caller's pointer keeps its old value. If the service died during the
        // call, a session that it opened is dropped with this local. A good status without a
        // session is passed on unchanged, again without touching the pointer.
        if (status.isOk() && opened) *session = ndk::SharedRefBase::make<SessionProxy>(mBinder, std::move(opened));
        return status;
    }

private:
    const ndk::SpAIBinder mBinder;
    const std::shared_ptr<IOfflineCameraService> mService;
};

}  // namespace

std::shared_ptr<IOfflineCameraService> IOfflineCameraService::fromBinder(const ndk::SpAIBinder& binder) {
    // The cast gives null both for a binder without an object and for an object of another
    // interface; the caller then gets null instead of a proxy.
    auto service = std::dynamic_pointer_cast<IOfflineCameraService>(standin::objectOf(binder));
    // Each call makes a new proxy, so two results for one binder differ as pointers but share the
    // service behind them.
    return service ? ndk::SharedRefBase::make<ServiceProxy>(binder, std::move(service)) : nullptr;
}

// ---- records as text

std::string NativeHandle::toString() const {
    // Lists the descriptors by number but only counts the ints. Descriptors 5 and 7 with two ints
    // give "NativeHandle{fds: 5 7, ints: 2}".
    std::ostringstream text;
    text << "NativeHandle{fds:";
    for (const auto& fd : fds) text << " " << fd.get();
    text << ", ints: " << ints.size() << "}";
    return text.str();
}

std::string StreamBuffer::toString() const {
    std::ostringstream text;
    text << "StreamBuffer{streamId: " << streamId << ", bufferId: " << bufferId << ", buffer: " << buffer.toString()
         << ", status: " << int32_t(status) << "}";
    return text.str();
}

std::string Stream::toString() const {
    std::ostringstream text;
    text << "Stream{id: " << id << ", streamType: " << streamType << ", width: " << width << ", height: " << height
         << ", format: " << format << ", usage: " << usage << ", dataSpace: " << dataSpace << ", rotation: " << rotation
         << ", bufferSize: " << bufferSize << ", groupId: " << groupId << ", useCase: " << useCase << "}";
    return text.str();
}

std::string OfflineSessionConfigureInfo::toString() const {
    std::ostringstream text;
    text << "OfflineSessionConfigureInfo{cameraId: " << cameraId << ", streams: [";
    // The first stream is known by its address, which is that of the vector's data, and gets no
    // comma before it.
    for (const Stream& stream : streams) text << (&stream == streams.data() ? "" : ", ") << stream.toString();
    // Of the settings only the size in bytes is given, not the content.
    text << "], mode: " << mode << ", configureSetting: " << configureSetting.metadata.size()
         << " bytes, opModes: " << opModes << "}";
    return text.str();
}
