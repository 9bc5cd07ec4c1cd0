// The application's objects as the library reaches them, and its threads in the application's virtual machine.

#include "client/AppObjects.h"

#include "fixtures/FakeApplication.h"

#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <camera/CameraMetadata.h>

#include "standin.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <thread>

namespace {

using testing::ElementsAre;

constexpr uint32_t kExposureTime = 0xE0000, kSensitivity = 0xE0002;

// Lets a fake application stand behind the library's calls. When a test ends, onLoan() must be
// empty, so each test also proves that what it borrowed went back.
struct AppObjects : testing::Test {
    void TearDown() override { EXPECT_EQ(app.onLoan(), ""); }

    FakeApplication app;
    // Built from app.env, so app has to be declared before it.
    const AppEnvironment env{app.env};
};

TEST_F(AppObjects, HavePointersBehindThem) {
    const struct {
        JNIAction action;
        int64_t (*find)(const AppEnvironment&, const AppReferences&);
    } kinds[] = {{JNI_ACTION_GET_METADATA, getMetadataPtrFromOjectRef},
                 {JNI_ACTION_GET_SURFACE, getSufacePtrFromOjectRef},
                 {JNI_ACTION_GET_HARDWARE_BUFFER, getHardwareBufferPtrFromOjectRef}};
    for (const auto& kind : kinds) {
        // The address of the table's own entry serves as the pointer. It differs for each kind, so
        // an answer to the wrong action would show.
        const std::string ref = std::to_string(app.addPointer(kind.action, &kind));
        EXPECT_EQ(kind.find(env, {ref}), reinterpret_cast<intptr_t>(&kind));
        app.answer(kind.action, TransactMap{});
        EXPECT_EQ(kind.find(env, {ref}), 0) << "an application that doesn't answer";
    }
}

TEST_F(AppObjects, LiveOnByGlobalReferences) {
    const int64_t ref = newGlobalRef(env, 7);
    EXPECT_EQ(app.onLoan(), "1 global reference");
    deleteGlobalRef(env, ref);
    // Empties the record of calls, so that the next check sees the deletion of 0 alone, which must
    // not reach the application.
    app.takeActions();
    deleteGlobalRef(env, 0);
    EXPECT_THAT(app.takeActions(), ElementsAre());
    // The key is there but has no value. The result is then 0, or the third argument if one is
    // given.
    app.answer(JNI_ACTION_NEW_GLOBAL_REF, TransactMap{{"jni_reply_global_reference", {}}});
    EXPECT_EQ(newGlobalRef(env, 7), 0);
    EXPECT_EQ(newGlobalRef(env, 7, 7), 7);
}

TEST_F(AppObjects, LendTheirArrays) {
    const int numbers[] = {4, -5, 6};
    const std::string ints = std::to_string(app.addArray(numbers, 3, sizeof(int)));
    const std::string empty = std::to_string(app.addArray(numbers, 0, 1));
    {
        // The array stays pinned for as long as this object lives; the inner block ends that
        // before the calls are compared.
        const AppArray array(env, ints, AppArray::Ints);
        ASSERT_EQ(array.size(), 3);
        EXPECT_EQ(memcmp(array.data(), numbers, sizeof(numbers)), 0);
        EXPECT_EQ(app.onLoan(), "1 pinned array");
    }
    for (const std::string& reference : {empty, std::string("99")}) {
        const AppArray array(env, reference, AppArray::Bytes);
        EXPECT_EQ(array.data(), nullptr);
        EXPECT_EQ(array.size(), 0);
    }
    // All three arrays make the same two calls, also the empty one and the unknown reference 99,
    // whose data are null.
    EXPECT_THAT(app.takeActions(), ElementsAre(11, 12, 11, 12, 11, 12));
}

// ---- metadata

struct HeldMetadata : AppObjects {
    // CameraMetadata takes over the block and frees it.
    HeldMetadata() : metadata(block()) {}

    static camera_metadata* block() {
        // Room for one entry and 8 bytes of data, just what the int64_t below needs. Nothing is
        // left for a second entry, which matters to the test that adds one to a copy.
        camera_metadata* made = allocate_camera_metadata(1, 8);
        const int64_t time = 12345;
        EXPECT_EQ(add_camera_metadata_entry(made, kExposureTime, &time, 1), 0);
        return made;
    }
    static int64_t timeIn(const camera_metadata* block) {
        return VYNMetadata::getValue<int64_t>(block, kExposureTime, 0);
    }

    android::CameraMetadata metadata;
    // The address leads to this pointer and not to the metadata itself. A test can therefore set
    // it to null while the address stays valid.
    const android::CameraMetadata* holder = &metadata;
    const long address = reinterpret_cast<long>(&holder);
};

TEST_F(HeldMetadata, IsReadInPlaceOrCopied) {
    EXPECT_EQ(metadataInHolder(address), metadata.getAndLock());
    // With 1 the result is the block itself, with 2 a copy of it.
    EXPECT_EQ(getMetadataPtr(std::to_string(address), 1), metadata.getAndLock());
    for (const MetaRef& copy : {MetaRef(copyMetadata(address)), MetaRef(getMetadataPtr(std::to_string(address), 2))}) {
        EXPECT_NE(copy.get(), metadata.getAndLock());
        EXPECT_EQ(timeIn(copy.get()), 12345);
    }
    holder = nullptr;
    // An address of 0 and a holder that points to nothing are treated alike.
    for (const long none : {0L, address}) {
        EXPECT_EQ(metadataInHolder(none), nullptr);
        EXPECT_EQ(copyMetadata(none), nullptr);
    }
}

TEST_F(HeldMetadata, IsCopiedWhenItsOwnerHasWrittenIt) {
    const MetaRef copy(copyMetadataStruct(metadata.getAndLock()));
    EXPECT_EQ(timeIn(copy.get()), 12345);
    const int32_t more = 1;
    // The source block is full, so this succeeds only if the copy was made larger.
    EXPECT_EQ(VYNMetadata::setMetadata(copy.get(), kSensitivity, &more, 1), 0) << "has room for further entries";

    const MetaRef unfinished(copyMetadata(address));
    // The fourth word of a block is its number of entries. Adding 1000 turns 1 into 1001, as if
    // the owner were still writing, and copying fails.
    uint32_t& entries = reinterpret_cast<uint32_t*>(unfinished.get())[3];
    entries += 1000;
    int attempts = 0;
    // Runs inside the copying, once for each failed attempt. The third failure puts the number
    // right, so the fourth attempt succeeds. In the next copy the counter goes on from 3 and never
    // equals 3 again, so that one fails for good after six attempts, which makes 9.
    standin::logTo([&](int, const char*, const char* text) {
        if (!strstr(text, "metaCopy is null")) return;
        if (++attempts == 3) entries -= 1000;
    });
    EXPECT_EQ(timeIn(MetaRef(copyMetadataStruct(unfinished.get())).get()), 12345);
    entries += 1000;
    EXPECT_EQ(copyMetadataStruct(unfinished.get()), nullptr);
    standin::logTo(nullptr);
    EXPECT_EQ(attempts, 3 + 6);
    EXPECT_EQ(copyMetadataStruct(nullptr), nullptr);
}

// ---- threads

struct AttachedThreads : AppObjects {
    // A call into the application; whether the thread could make it.
    bool call(JavaThreadAttachInfo* info) {
        attach_jvm_t attached;
        attachJVMThread(info, attached);
        // A refused attachment leaves env at 0, and then there is nothing to detach.
        if (attached.env == 0) return false;
        EXPECT_EQ(std::to_string(attached.env), app.env);
        // The flag comes from the attaching call and has to be handed back, because a thread of
        // the application's own must not be detached.
        dettachJVMThread(info, attached.isJvmThread);
        return true;
    }
    // Joins before it returns, so the function may capture the test's variables by reference.
    static void onThread(const std::function<void()>& run) { std::thread(run).join(); }
};

TEST_F(AttachedThreads, WithoutRecordForOneCall) {
    onThread([this] {
        EXPECT_TRUE(call(nullptr));
        EXPECT_TRUE(call(nullptr));
    });
    // Without a record nothing is remembered, so both calls attach (8) and detach (9).
    EXPECT_THAT(app.takeActions(), ElementsAre(8, 9, 8, 9));
}

TEST_F(AttachedThreads, WithRecordForManyCalls) {
    JavaThreadAttachInfo info;
    onThread([&] {
        // The record keeps the thread attached: 9000 calls need one attachment, and the call after
        // them is the first to detach.
        for (int i = 0; i < 9000; ++i) ASSERT_TRUE(call(&info));
        EXPECT_THAT(app.takeActions(), ElementsAre(8));
        // Detaching fails from here on. The calls themselves still succeed, and each tries to
        // detach again.
        app.answer(JNI_ACTION_DETACH_THREAD, TransactMap{{"errorCode", {"error"}}});
        EXPECT_TRUE(call(&info));
        EXPECT_TRUE(call(&info));
        EXPECT_THAT(app.takeActions(), ElementsAre(9, 9)) << "a failed one is tried again";
        app.answer(JNI_ACTION_DETACH_THREAD, FakeApplication::Answer());
        EXPECT_TRUE(call(&info));
        EXPECT_EQ(app.onLoan(), "");
        EXPECT_EQ(info.env, 0);
        EXPECT_TRUE(call(&info));
        // The 9 is the detachment that worked and reset env to 0; the 8 is the next call, which
        // had to attach anew.
        EXPECT_THAT(app.takeActions(), ElementsAre(9, 8));
        // Brings the record back to its limit, so that the next call detaches and nothing is on
        // loan when the thread ends.
        info.counter = 9000;
        EXPECT_TRUE(call(&info));
    });
}

TEST_F(AttachedThreads, OfTheApplicationStayAttached) {
    JavaThreadAttachInfo info;
    EXPECT_TRUE(call(nullptr));
    // One call more than made the other thread detach. On the test's own thread, which counts as
    // the application's, no 9 may appear.
    for (int i = 0; i < 9001; ++i) ASSERT_TRUE(call(&info));
    for (const int action : app.takeActions()) ASSERT_EQ(action, 8);
}

TEST_F(AttachedThreads, MayBeRefused) {
    JavaThreadAttachInfo info;
    // The answer has both an error and an env. The error decides, so neither call gets through and
    // the record stays untouched.
    app.answer(JNI_ACTION_ATTACH_THREAD, TransactMap{{"errorCode", {"error"}}, {"jvm_thread_info_env", {"5"}}});
    EXPECT_FALSE(call(&info));
    EXPECT_FALSE(call(nullptr));
    EXPECT_EQ(info.state, 0);
}

}  // namespace
