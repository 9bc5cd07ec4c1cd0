#pragma once

// What was found in a deferred capture's reference frame before the capture is processed: one result for each node of
// the pre-processing. Companion libraries store and fetch the node results.

#include <pictral/Export.h>

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

namespace android {

class PictralData;

enum PreProcAlgoNodeType : uint32_t { PRE_PROC_NODE_SEGMENT = 0, PRE_PROC_NODE_DEPTH = 1 };
PICTRAL_API const char* preProcNodeName(PreProcAlgoNodeType type);  // "unknown" for a number without a name

class PICTRAL_API IPreProcNodeRes {
public:
    virtual ~IPreProcNodeRes() = default;
    virtual IPreProcNodeRes* deepCopy() const = 0;  // a new object, the caller's
    virtual bool serializeWrite(int fd) const = 0;
    virtual bool unSerializeRead(void* file) = 0;  // a FILE*
    virtual int64_t getSerializeSize() const = 0;
};

// The companion's own record of the masks; whoever holds it frees the planes.
struct SegResult {
    struct Mask {
        uint8_t *luma, *chroma;
        int32_t auxWidth, auxHeight, width, height;
    };
    Mask portrait, hair, pet;
};

// Masks of people, hair and pets.
class PICTRAL_API SegResultIOFormat : public IPreProcNodeRes {
public:
    // One mask, which owns its planes: traced blocks of width x height and, for a YUV mask, half as many bytes. The
    // chroma may also stand in the luma's block, behind it.
    struct PICTRAL_API SegYUV {
        SegYUV() = default;
        explicit SegYUV(const SegResult::Mask& mask);  // takes the planes over
        SegYUV(const SegYUV& other);
        SegYUV& operator=(const SegYUV&) = delete;
        ~SegYUV() { release(); }
        void release();
        SegResult::Mask handOver();

        int32_t auxWidth = 0, auxHeight = 0, width = 0, height = 0;
        uint8_t* luma = nullptr;
        uint8_t* chroma = nullptr;
    };

    SegResultIOFormat() = default;
    explicit SegResultIOFormat(const SegResult& result);  // takes the planes over
    SegResultIOFormat(const SegResultIOFormat&) = default;

    IPreProcNodeRes* deepCopy() const override;
    bool serializeWrite(int fd) const override;
    bool unSerializeRead(void* file) override;
    int64_t getSerializeSize() const override;

    void GetSegResultFromIOFormat(SegResult& out);  // hands the planes over
    void dump(const std::string& prefix) const;
    static std::string getVersion() { return "1"; }

    SegYUV Portrait, Hair, Pet;
};

// The results of one job. Every holder has an object of its own, which it deletes when it likes; those made by share()
// have one content. Any thread, but a result must not change while it is written or copied.
class PICTRAL_API VYNPreProcessorResult {
public:
    VYNPreProcessorResult(int64_t jobId, bool fromDisk);
    VYNPreProcessorResult(const VYNPreProcessorResult& other);  // with copies of the node results
    VYNPreProcessorResult& operator=(const VYNPreProcessorResult&) = delete;
    virtual ~VYNPreProcessorResult();
    std::shared_ptr<VYNPreProcessorResult> share() const;
    VYNPreProcessorResult* shareOwned() const;  // the caller's

    // A second result of the same type is dropped.
    void setNodeResult(PreProcAlgoNodeType type, std::unique_ptr<IPreProcNodeRes> result);
    // Each result is handed out once. Waits while the run may still bring it; null when it ended without one.
    std::unique_ptr<IPreProcNodeRes> getNodeResult(PreProcAlgoNodeType type);
    std::unique_ptr<IPreProcNodeRes> getNodeResult(PreProcAlgoNodeType type, const std::chrono::milliseconds& timeout);
    size_t getNodeCount() const;

    void setCompleted();  // the run succeeded; also ends it
    void setEnded();      // on every way out of the run: nobody waits any longer
    bool isCompleted() const;
    bool isFromDisk() const;
    int64_t getJobId() const;

    // The tag that names the stored form: "_0_1" for masks of version 1.
    std::string getResultVersions() const;
    static std::string getNodeVersion(PreProcAlgoNodeType type);
    static bool checkResultVersions(const std::string& tag);

    // The body of the result's file, between its marks. Failures of writing are in the thread's mark of
    // VYNSerializeUtils.
    void serializeWrite(int fd) const;
    bool unSerializeRead(void* file);  // a FILE* at the body's start, whose end is the file's without the mark

private:
    struct Content;
    explicit VYNPreProcessorResult(std::shared_ptr<Content> content);
    std::unique_ptr<IPreProcNodeRes> take(PreProcAlgoNodeType type);

    std::shared_ptr<Content> mContent;
};

// Gives replayed captures what was found before. They carry its address as "pre_proc_job_res_cb_ptr"; the job's number
// is their identity.
class IPreProcessorResultCallback {
public:
    virtual ~IPreProcessorResultCallback() = default;
    virtual void syncFetchResult(long jobId, PictralData* data) = 0;  // becomes the record's preProcResult
    virtual VYNPreProcessorResult* syncFetchResult(long jobId) = 0;   // now the caller's; null when there is none
};

}  // namespace android
using android::IPreProcessorResultCallback;
using android::IPreProcNodeRes;
using android::PreProcAlgoNodeType;
using android::preProcNodeName;
using android::SegResult;
using android::SegResultIOFormat;
using android::VYNPreProcessorResult;
using enum android::PreProcAlgoNodeType;
