/*
 * Holds what the pre-processing nodes found for one job, passes it between threads and moves it to
 * and from a file. Each object is a handle on a Content, and share() and shareOwned() give further
 * handles on the same one, while the copy constructor makes an independent deep copy. Producers
 * put results in by node type and then complete or end the job; consumers sleep until their type
 * is there or the job has ended, then take the result out. Writing to a file leaves the results in
 * place, and reading one back stores them through the same setter that producers use.
 */
#include <pictral/VYNPreProcessorResult.h>

#include "base/VYNText.h"
#include "storage/VYNSerializeUtils.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include <sys/stat.h>

#include <condition_variable>
#include <cstdio>
#include <map>
#include <mutex>
#include <span>
#include <utility>
#include <vector>

namespace android {
namespace {

// How a node result stands in the file's table.
struct PreProcResIOHeader {
    // The headers go to the file as raw memory. The named pad puts size at offset 8 and is written
    // as 0, where padding added by the language would leave undefined bytes.
    uint32_t type, pad;
    uint64_t size;  // of its record, bytes

    std::string to_string() const {
        return std::string("PreProcResIOHeader{type:") + preProcNodeName(PreProcAlgoNodeType(type)) +
               ", size:" + std::to_string(size) + "}";
    }
};
// The reader checks the table's length against count times this size, 32 bytes for two headers, so
// another size would make stored files unreadable.
static_assert(sizeof(PreProcResIOHeader) == 16);

// What is written to a file; the results stay their owner's.
struct PreProcessResultIOFormat {
    int64_t jobId;
    // headers[i] describes results[i]; both lists grow together in serializeWrite.
    std::vector<PreProcResIOHeader> headers;
    // These point into the node map, so they hold only as long as the content's mutex does.
    std::vector<const IPreProcNodeRes*> results;

    std::string to_string() const {
        std::string text = "PreProcessResultIOFormat{\n  id:" + std::to_string(jobId) +
                           "\n  resultCount:" + std::to_string(results.size()) + "\n  headers:[";
        // Only the first header has the address headers.data(), so it alone goes without a leading
        // comma.
        for (const PreProcResIOHeader& header : headers)
            text += (&header == headers.data() ? "\n    " : ",\n    ") + header.to_string();
        text += "\n  ]";
        for (const IPreProcNodeRes* result : results) {
            char line[64];
            snprintf(line, sizeof line, "\n  resultRawArray:[%p]", static_cast<const void*>(result));
            text += line;
        }
        return text + "\n}";
    }
};

// Bounds the header array on the reader's stack, so a count from a file must be checked against it
// before the table is read.
constexpr uint32_t kMostResults = 16;
// The last two bytes of a file are not part of any record.
constexpr off_t kTailSize = 2;

// A failed fstat counts as size 0. The end of the records is then -2, which no position can equal,
// so unSerializeRead returns false.
off_t sizeOf(FILE* file) {
    struct stat status;
    return fstat(fileno(file), &status) == 0 ? status.st_size : 0;
}

}  // namespace

// Used for log text only. Types read from a file may lie outside the enumeration and come out as
// "unknown".
const char* preProcNodeName(PreProcAlgoNodeType type) {
    switch (type) {
        case PRE_PROC_NODE_SEGMENT:
            return "kelmar_seg";
        case PRE_PROC_NODE_DEPTH:
            return "kelmar_depth";
    }
    return "unknown";
}

struct VYNPreProcessorResult::Content {
    // Mutable because the copy constructor locks its source through a const reference.
    mutable std::mutex mutex;  // over all that follows
    // Signalled for a new result and for the end of the job, the two things getNodeResult waits
    // for.
    std::condition_variable changed;
    int64_t jobId = 0;
    // completed implies ended, but not the reverse: setEnded leaves completed as it was. Waiting
    // depends on ended alone, and nothing here sets either back to false.
    bool fromDisk = false, completed = false, ended = false;
    // Ordered by type, which fixes the order of the records in the file and of the versions in the
    // tag. A null result may be stored: it ends a wait and is counted, but is neither copied nor
    // written.
    std::map<PreProcAlgoNodeType, std::unique_ptr<IPreProcNodeRes>> nodes;
};

VYNPreProcessorResult::VYNPreProcessorResult(int64_t jobId, bool fromDisk) : mContent(std::make_shared<Content>()) {
    VYN_LOGI(PRE_PROC, "job[%ld] : start", long{jobId});
    mContent->jobId = jobId;
    mContent->fromDisk = fromDisk;
}

// Only the source is locked, as no other thread can know the new content yet. Null results are
// dropped, so the copy can have fewer nodes.
VYNPreProcessorResult::VYNPreProcessorResult(const VYNPreProcessorResult& other)
    : mContent(std::make_shared<Content>()) {
    const Content& source = *other.mContent;
    const std::lock_guard lock(source.mutex);
    mContent->jobId = source.jobId;
    mContent->fromDisk = source.fromDisk;
    mContent->completed = source.completed;
    mContent->ended = source.ended;
    for (const auto& [type, result] : source.nodes)
        if (result) mContent->nodes[type].reset(result->deepCopy());
}

VYNPreProcessorResult::VYNPreProcessorResult(std::shared_ptr<Content> content) : mContent(std::move(content)) {}
VYNPreProcessorResult::~VYNPreProcessorResult() = default;

// What is set or taken through one handle is set or taken for all of them; the content lives until
// the last handle is gone.
std::shared_ptr<VYNPreProcessorResult> VYNPreProcessorResult::share() const {
    return std::shared_ptr<VYNPreProcessorResult>(new VYNPreProcessorResult(mContent));
}

// The caller owns the returned handle and must delete it.
VYNPreProcessorResult* VYNPreProcessorResult::shareOwned() const { return new VYNPreProcessorResult(mContent); }

// ---- node results

void VYNPreProcessorResult::setNodeResult(PreProcAlgoNodeType type, std::unique_ptr<IPreProcNodeRes> result) {
    const std::lock_guard lock(mContent->mutex);
    VYN_LOGI(PRE_PROC, "job[%ld]: update [%s]", long{mContent->jobId}, preProcNodeName(type));
    // The first result of a type wins: try_emplace keeps the stored one and the new one is
    // destroyed on return. Once a result has been taken, its type is free again.
    if (!mContent->nodes.try_emplace(type, std::move(result)).second) VYN_LOGE(PRE_PROC, "already exist!!! abort");
    // All are woken, since waiters may want different types and a single wake-up could reach the
    // wrong one.
    mContent->changed.notify_all();
}

std::unique_ptr<IPreProcNodeRes> VYNPreProcessorResult::getNodeResult(PreProcAlgoNodeType type) {
    std::unique_lock lock(mContent->mutex);
    // Has no time limit, so each job must be completed or ended, or the caller sleeps on. Results
    // that are already there are still handed out after the end.
    mContent->changed.wait(lock, [&] { return mContent->ended || mContent->nodes.contains(type); });
    return take(type);
}

std::unique_ptr<IPreProcNodeRes> VYNPreProcessorResult::getNodeResult(PreProcAlgoNodeType type,
                                                                      const std::chrono::milliseconds& timeout) {
    std::unique_lock lock(mContent->mutex);
    // A fixed deadline, so that wake-ups for other nodes don't prolong the wait: with 500 ms, one
    // after 300 ms leaves 200.
    const auto until = std::chrono::steady_clock::now() + timeout;
    if (!mContent->changed.wait_until(lock, until, [&] { return mContent->ended || mContent->nodes.contains(type); })) {
        VYN_LOGE(LOGIC, "GetNodeResult timeout !!!");
        return nullptr;
    }
    return take(type);
}

// With the mutex held.
std::unique_ptr<IPreProcNodeRes> VYNPreProcessorResult::take(PreProcAlgoNodeType type) {
    // Extracting gives the result to exactly one caller. A second one asking for the same type
    // waits for a new result or the end.
    auto entry = mContent->nodes.extract(type);
    if (!entry) return nullptr;
    if (!entry.mapped()) VYN_LOGE(LOGIC, "invalid result type");
    return std::move(entry.mapped());
}

size_t VYNPreProcessorResult::getNodeCount() const {
    const std::lock_guard lock(mContent->mutex);
    return mContent->nodes.size();
}

// ---- state

void VYNPreProcessorResult::setCompleted() {
    const std::lock_guard lock(mContent->mutex);
    VYN_LOGI(PRE_PROC, "job[%ld]: complete", long{mContent->jobId});
    // Both flags change under one lock, so no waiter sees a completed job that has not ended.
    mContent->completed = mContent->ended = true;
    mContent->changed.notify_all();
}

void VYNPreProcessorResult::setEnded() {
    const std::lock_guard lock(mContent->mutex);
    mContent->ended = true;
    mContent->changed.notify_all();
}

bool VYNPreProcessorResult::isCompleted() const {
    const std::lock_guard lock(mContent->mutex);
    return mContent->completed;
}

bool VYNPreProcessorResult::isFromDisk() const {
    const std::lock_guard lock(mContent->mutex);
    return mContent->fromDisk;
}

int64_t VYNPreProcessorResult::getJobId() const {
    const std::lock_guard lock(mContent->mutex);
    return mContent->jobId;
}

// ---- versions

std::string VYNPreProcessorResult::getNodeVersion(PreProcAlgoNodeType type) {
    // Types other than the segment node have an empty version, which checkResultVersions refuses.
    return type == PRE_PROC_NODE_SEGMENT ? SegResultIOFormat::getVersion() : "";
}

std::string VYNPreProcessorResult::getResultVersions() const {
    const std::lock_guard lock(mContent->mutex);
    std::string tag;
    // A type numbered 1 with version 3 adds "_1_3".
    for (const auto& [type, result] : mContent->nodes) tag += "_" + std::to_string(type) + "_" + getNodeVersion(type);
    return tag;
}

bool VYNPreProcessorResult::checkResultVersions(const std::string& tag) {
    std::vector<std::string> pieces;
    splitString(tag, pieces, "_");
    // The tag begins with the separator, so types are expected at odd positions with their
    // versions behind them: one node makes three pieces, two make five. An odd number of pieces
    // also guarantees that pieces[i + 1] exists.
    if (pieces.size() % 2 == 0) {
        VYN_LOGE(PRE_PROC, "check result versions failed!");
        return false;
    }
    for (size_t i = 1; i < pieces.size(); i += 2) {
        const auto type = PreProcAlgoNodeType(parseNumber<uint32_t>(pieces[i], ~0u));
        const std::string expected = getNodeVersion(type);
        if (!expected.empty() && pieces[i + 1] == expected) continue;
        VYN_LOGE(PRE_PROC, "check result version of %s failed!", preProcNodeName(type));
        return false;
    }
    return true;
}

// ---- the file's body: job id, number of results, the table of their headers behind its length, their records

void VYNPreProcessorResult::serializeWrite(int fd) const {
    // Held until the last record is written, because the results are used in place; setters and
    // takers wait that long.
    const std::lock_guard lock(mContent->mutex);
    PreProcessResultIOFormat format{mContent->jobId, {}, {}};
    for (const auto& [type, result] : mContent->nodes) {
        if (!result) continue;
        // The table precedes the records, so sizes are asked for first. Each must equal what the
        // result then writes, or the reader refuses the file.
        format.headers.push_back({type, 0, static_cast<uint64_t>(result->getSerializeSize())});
        format.results.push_back(result.get());
    }
    const auto& headers = format.headers;
    if (headers.empty()) {
        VYN_LOGE(PRE_PROC, "NONE result!");
        return VYNSerializeUtils::setError();
    }
    const auto count = static_cast<uint32_t>(headers.size());
    VYNSerializeUtils::serWrite(fd, &mContent->jobId, sizeof(mContent->jobId));
    VYNSerializeUtils::serWrite(fd, &count, sizeof(count));
    VYNSerializeUtils::serializeBufferWrite(fd, headers.data(), headers.size() * sizeof(headers[0]));
    // A failed record doesn't stop the loop; the caller learns of it only through the error state
    // of VYNSerializeUtils.
    for (const IPreProcNodeRes* result : format.results)
        if (!result->serializeWrite(fd)) VYNSerializeUtils::setError();
    if (isInfoLogEnable()) VYN_LOGI(PRE_PROC, "formater: %s", format.to_string().c_str());
}

bool VYNPreProcessorResult::unSerializeRead(void* stream) {
    auto* const file = static_cast<FILE*>(stream);
    // The error state outlives single calls, so an old error would otherwise fail this read.
    VYNSerializeUtils::clearError();
    uint32_t count = 0;
    uint64_t tableSize = 0;
    PreProcResIOHeader headers[kMostResults];
    VYNSerializeUtils::serRead(&mContent->jobId, sizeof(mContent->jobId), 1, file);
    VYNSerializeUtils::serRead(&count, sizeof(count), 1, file);
    VYNSerializeUtils::serRead(&tableSize, sizeof(tableSize), 1, file);
    // Checked before the table is read, since count decides how much goes into the array.
    if (VYNSerializeUtils::hasError() || count < 1 || count > kMostResults || tableSize != count * sizeof(headers[0]))
        return false;
    VYNSerializeUtils::serRead(headers, sizeof(headers[0]), count, file);
    if (VYNSerializeUtils::hasError()) return false;
    VYN_LOGI(PRE_PROC, "header: %s", headers[0].to_string().c_str());

    // Each record fills exactly its size, and the last one the file.
    const off_t end = sizeOf(file) - kTailSize;
    // Where the current record must end. If the table ends at byte 52 and the records have 100 and
    // 40 bytes, next becomes 152 and then 192, and the file must have 194 bytes.
    off_t next = ftello(file);
    for (const PreProcResIOHeader& header : std::span(headers, count)) {
        if (header.size > static_cast<uint64_t>(end - next)) return false;
        next += static_cast<off_t>(header.size);
        // Only segment results are restored; records of other types are skipped by their size.
        if (header.type == PRE_PROC_NODE_SEGMENT) {
            auto masks = std::make_unique<SegResultIOFormat>();
            if (!masks->unSerializeRead(file) || ftello(file) != next) return false;
            setNodeResult(PRE_PROC_NODE_SEGMENT, std::move(masks));
        } else if (fseeko(file, next, SEEK_SET) != 0) {
            return false;
        }
    }
    // Bytes left between the last record and the tail make the file invalid. Results stored before
    // a failure stay in the content.
    return next == end;
}

}  // namespace android
