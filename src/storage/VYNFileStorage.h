#pragma once

#include "storage/JobRecords.h"

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

struct AHardwareBuffer;
struct AHardwareBuffer_Desc;
struct AHardwareBuffer_Plane;
struct AHardwareBuffer_Planes;
struct camera_metadata_ro_entry_t;

namespace android {

class VYNPreProcessorResult;
class VYNThreadPool;

// The job store: names, files and directories of stored captures, and the lists that hold them in memory. All of it is
// static. `root` is the store's folder, without a slash at its end.
//
// A job is a directory with one file for each item. A file gets its final name only when its bytes are on the disk, and
// each name tells how many files the job has: so a job is found whole or not at all, without any index. A job goes by
// one rename, which takes its directory out of the store's names.
//
// Nothing throws; failures are logged and end in a neutral result (0, false, an empty list).
class VYNFileStorage {
public:
    // ---- names
    static std::string getJobName(const JobInfo& job);
    static std::string getJobDirectory(const JobInfo& job, const std::string& root);   // whether it exists or not
    static std::string findJobDirectory(const JobInfo& job, const std::string& root);  // also in the older form; or ""
    // All that belongs to a job's id, the job itself first: also when the store knows it by another type or group, and
    // results that stand apart.
    static std::vector<std::string> findJobDirectories(const JobInfo& job, const std::string& root);
    static std::vector<std::string> listFiles(const char* directory);  // in the directory's order
    static std::vector<std::string> listFolders(const char* directory);
    static std::vector<std::string> getStartFilename(const char* directory, const std::string& prefix);  // one or none
    // What the names say that are a job's or a task's as a whole. Numbers that don't fit their fields are no match.
    static std::vector<JobInfo> filterJobV1(const std::vector<std::string>& names);            // by id
    static void filterJob(const std::vector<std::string>& names, std::vector<JobInfo>& jobs);  // the older form, added
    static std::vector<Task> filterTask(const std::vector<std::string>& names);                // in the names' order
    static bool isExist(const std::string& path);
    static bool startWith(const std::string& text, const std::string& prefix);
    static bool endWith(const std::string& text, const std::string& suffix);

    // ---- what the store holds
    // Removes what a killed process left behind: jobs half deleted, files half written beside finished ones. Call it
    // once, before the store is read.
    static void cleanStore(const std::string& root);
    // Every job, by id. A directory that holds nothing but results of the pre-processor is none.
    static std::vector<JobInfo> getDiskJobInfo(const std::string& root);
    static void getListValidJobList(std::vector<int64_t>& valid, std::vector<int64_t>& invalid,
                                    const std::string& root);
    // How many processes ended while they processed a job, or before its picture was confirmed: the size of a file
    // beside its tasks. A process counts itself before it begins, and takes that back when it outlives the job.
    static int32_t endedProcesses(const JobInfo& job, const std::string& root);
    static void setEndedProcesses(const JobInfo& job, int32_t count, const std::string& root);
    // The tasks of a stored job, checked before anything is read; IO_OK or what is wrong.
    static IOResultType checkStoredJob(const JobInfo& job, const std::string& root, std::vector<Task>& tasks);

    // ---- the system's build, which an empty file in the store names. Jobs of another one are of no use to this one's
    // algorithms.
    static std::string currentBuild();
    static std::optional<std::string> storedBuild(const std::string& root);  // "": not named; none: can't be read
    static bool nameBuild(const std::string& root);                          // true: the store names the current one

    // ---- directories
    static int createDirectory(std::string path);  // with its parents; 0 also when it exists, else -1
    static bool syncDirectory(const std::string& path);
    static void deleteDirectory(const std::string& directory, const std::string& root);  // only inside the store
    // Out of the store at once, with all files; false: it is still there.
    static bool deleteJob(const std::string& directory, const std::string& root);
    static bool moveDirectory(const std::string& from, const std::string& to);

    // ---- sizes; 0 for what cannot be measured
    static uint64_t getFileSize(const std::string& path);
    static uint64_t getFileSize(const JobInfo& job, const std::vector<std::string>& names, const std::string& root);
    static uint64_t getFileSize(const JobInfo& job, const std::vector<Task>& tasks, const std::string& root);
    static uint64_t getOneJobMemSize(const JobInfo& job, const std::vector<Task>& tasks, const std::string& root);
    static uint64_t calculateDirectorySize(const std::string& directory);
    // The running total of stored bytes, for the system's statistics; it never falls below 0.
    static void writeJobFileSizeToFile(int64_t size, bool add);

    // ---- lists of items. The items of one job stand together; the caller guards the list.
    static size_t getJobCount(const std::vector<CacheItem>& items);
    static size_t getItemCountByJobId(const std::vector<CacheItem>& items, int64_t jobId);
    static std::vector<int32_t> getHashList(const std::vector<CacheItem>& items);
    static uint64_t getOneJobMemSize(const std::vector<CacheItem>& items);
    static bool isValidJob(const std::vector<CacheItem>& items);  // exactly one whole job
    static void removeByJobId(std::vector<CacheItem>& items, int64_t jobId);
    static std::vector<CacheItem> pop(std::vector<CacheItem>& items, int64_t jobId);
    static int64_t getMinJobId(const std::vector<CacheItem>& items);  // 0 when there is none
    static std::vector<CacheItem> popMin(std::vector<CacheItem>& items);

    // ---- writing. Hands a job to the write pool. Without a directory for it the job stays in the list: false.
    static bool pushToWritePool(std::vector<CacheItem>& items, int64_t jobId, const std::string& root, BufMap& bufMap,
                                MemMap& memMap, VYNThreadPool& pool, VYNDataCallback callback, EnvParams& env);
    static bool pushMinToWritePool(std::vector<CacheItem>& items, const std::string& root, BufMap& bufMap,
                                   MemMap& memMap, VYNThreadPool& pool, VYNDataCallback callback, EnvParams& env);
    // On a thread of the write pool. Owns what the item names.
    static void writeOneTask(const CacheItem& item, VYNDataCallback callback, const std::shared_ptr<Leftover>& left,
                             EnvParams* env, const std::string& root);
    static bool isWriteByDirectIO(EnvParams* env);
    static bool isAllowedPreUnpack(const KV* params);
    static void decrementAndCheck(Leftover& left, VYNDataCallback callback, const std::string& root);

    // ---- releasing
    // All that the item names; then the client closes its image (message 7), unless there is no callback.
    static void releaseOneTask(const CacheItem& item, VYNDataCallback callback);
    // All but the frames' images and metadata and the watermarks' blocks; the pointers become null.
    static void releaseParams(std::vector<CacheItem>& items);

    // ---- reading
    using ItemFunction = std::function<void(CacheItem*)>;
    // On a thread of the read pool. The item goes to onItem and into out; when it cannot be read, nothing does and the
    // result tells why.
    static void readOneTask(const JobInfo& job, const Task& task, std::vector<CacheItem>* out, std::mutex* outLock,
                            const std::shared_ptr<ReadLeft>& left, VYNDataCallback callback, const ItemFunction& onItem,
                            const std::string& root);
    static void decAndCheck(ReadLeft& left, VYNDataCallback callback);
    // Reads the selected data of a task file. After a failure the caller releases what the item has already got.
    static IOResultType loadAddFrameGroup(const char* path, CacheItem* item, int mask);
    static bool isValidHeadTail(const std::string& path);
    static bool isValidVersion(const std::string& path);
    // Every readable task of one type; release the items with releaseOneTask. isUnknown becomes true when a file can't
    // be read now, which says nothing against it.
    static std::vector<CacheItem> getItem(const JobInfo& job, int taskType, int mask, const std::string& root,
                                          bool* isUnknown = nullptr);
    static int loadKVSelect(const char* path, KV& out, const std::string& key1, const std::string& key2);
    static int loadKVOnly(const char* path, KV& out);
    static KV readKVOffset(const char* path, int offset);
    static bool searchByKey(const KV& list, const std::string& key, std::string& value);

    // ---- results of the pre-processor, beside the job's task files
    using ResultFunction = std::function<void(VYNPreProcessorResult*, bool)>;  // called exactly once
    // The result stays the caller's, who gets it back in the call.
    static void writePreResToFile(VYNPreProcessorResult* result, const JobInfo& job, const std::string& root,
                                  const ResultFunction& done);
    // Hands over a new result (VYN_DELETE), or null and false.
    static void readPreResFromFile(const JobInfo& job, const std::string& root, const ResultFunction& done);
    static bool isResultName(const std::string& name);
    static void deletePreRes(const JobInfo& job, const std::string& root);  // and nothing else of the job
    // Jobs with a usable result, and directories in which nothing but a result is left. Removes outdated results.
    static void getPreResList(const std::string& root, std::vector<long>& validJobIds,
                              std::vector<std::string>& orphanDirs);

    // ---- what the client reports of memory and disk with its calls
    static void updateEnvParams(const KV& params, EnvParams& env);

    // ---- texts for log lines
    static std::string getFailReasonStr(DeferJobFailedReason reason);
    static const char* getResultTypeStr(int result);
    static const char* getTaskTypeStr(int type);
    static const char* getSourceStr(int source);
    static const char* getRequestTypeStr(int type);
    static const char* getFormatStr(uint32_t format);
    static std::string getStr(const Task& task);  // also the name of the task's file
    static std::string getStr(const CacheItem& item);
    static std::string getStr(const ImageHead& head);
    static std::string getStr(const camera_metadata_ro_entry_t& entry);
    static std::string getStr(const AHardwareBuffer_Plane& plane);
    static std::string getStr(const AHardwareBuffer_Planes& planes);
    static std::string getStr(const AHardwareBuffer_Desc& desc);
    static void printMeta(const camera_metadata* metadata);  // to standard output
    static void printKV(const KV* list);

    // ---- is what was read what was written? Each logs the first difference.
    static bool isSameKV(const KV* a, const KV* b);
    static bool isSameMeta(const camera_metadata* a, const camera_metadata* b);
    static bool isSameInfo(const image_info_t& a, const image_info_t& b);
    static bool isSameGraphicBuffer(AHardwareBuffer* a, AHardwareBuffer* b);
    static bool isSameTask(const Task& a, const Task& b);
    static bool isSameCacheItem(const CacheItem& a, const CacheItem& b);
    static bool isSameJobData(const std::vector<CacheItem>& a, const std::vector<CacheItem>& b);
    static bool isSameSLO(const slogan_info_t& a, const slogan_info_t& b);
    static bool isSameASO(const AiSceneOut& a, const AiSceneOut& b);
    static bool isSameARD(const ASDResultData& a, const ASDResultData& b);
    static bool isSameAPR(const ASDPipelineResult& a, const ASDPipelineResult& b);
    static bool isSameSRD(const SATResultData& a, const SATResultData& b);
    static bool isSamePPR(const PreviewPipelineResult& a, const PreviewPipelineResult& b);
    static bool isSamePDR(const ProcessDataResult& a, const ProcessDataResult& b);
};

}  // namespace android
using android::VYNFileStorage;
