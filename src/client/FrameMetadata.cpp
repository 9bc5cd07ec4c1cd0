/*
 * Gathers the metadata for a frame from a hardware buffer or from holders of the application, and
 * returns copies that no longer depend on either. The buffer is locked while its blocks are found
 * and checked, then one source each is chosen for the logical and the physical copy. Overriding
 * entries are merged last, into a copy and not into the buffer. A separate check tells whether the
 * metadata of a list of frames is sound.
 */
#include "client/FrameMetadata.h"

#include "base/VYNJsonParser.h"
#include "base/VYNText.h"
#include "client/AppObjects.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <cstring>
#include <utility>

namespace android {
namespace {

constexpr uint32_t kPhysicalIdsTag = 0x1a0000;

// Behind the frame's own block stands a chain of these, each in front of a block.
struct RecordHead {
    // The block follows directly behind these 16 bytes. next counts from the start of the buffer
    // and not from this head.
    uint32_t unused, next, kind, isUsed;
};
enum RecordKind { END_OF_CHAIN = 0, OVERRIDE = 2, PHYSICAL_CAMERA = 3 };
constexpr uint32_t kNoNext = 0xFFFFFFFF;

// Reads no byte behind the buffer, whatever stands in it.
class MetadataBuffer {
public:
    // The three block pointers lead into the locked buffer, so they hold only as long as this
    // object. If the lock fails, they stay null and the caller turns to the holders.
    MetadataBuffer(AHardwareBuffer* buffer, int physicalId) : mLock(buffer, kLockReadWrite) {
        if (!mLock) return;
        mData = mLock.planes.planes[0].data;
        mSize = mLock.planes.size;
        logic = blockAt(0);
        // The chain begins where the first block ends, so without a valid first block there is no
        // way to find it.
        if (logic) readChain(get_camera_metadata_size(logic), physicalId);
    }

    const camera_metadata* logic = nullptr;
    const camera_metadata* physic = nullptr;       // of the camera that took the frame
    const camera_metadata* overriding = nullptr;  // entries that replace those of the frame

private:
    const camera_metadata* blockAt(size_t offset) const {
        if (offset >= mSize) return nullptr;
        const auto* block = reinterpret_cast<const camera_metadata*>(mData + offset);
        // The room left in the buffer is the limit for the check, so a block that claims to be
        // longer than that is refused.
        const size_t room = mSize - offset;
        return validate_camera_metadata_structure(block, &room) == 0 ? block : nullptr;
    }

    void readChain(size_t offset, int physicalId) {
        RecordHead head;
        // The subtraction comes after the comparison because both numbers are unsigned: an offset
        // behind the end would wrap to a huge room.
        while (offset < mSize && mSize - offset >= sizeof head) {
            // Copied out because a head may stand at an offset that isn't aligned for its fields.
            memcpy(&head, mData + offset, sizeof head);
            if (head.kind == END_OF_CHAIN || !head.isUsed) return;
            const camera_metadata* const block = blockAt(offset + sizeof head);
            // A block that fails its check is passed over and the chain goes on. Of several
            // records that fit, the last one wins.
            if (block && head.kind == OVERRIDE) overriding = block;
            if (block && head.kind == PHYSICAL_CAMERA && idOf(block) == physicalId) physic = block;
            // The next head must lie behind this one, so the offset always grows and a chain that
            // points back can't loop. From a head at 1000, a next of 1015 ends the walk and 1016
            // goes on.
            if (head.next == kNoNext || head.next < offset + sizeof head) return;
            offset = head.next;
        }
    }

    static int idOf(const camera_metadata* block) {
        void* text = nullptr;
        size_t size = 0;
        VYNMetadata::getMetadata(const_cast<camera_metadata*>(block), kPhysicalIdsTag, &text, &size);
        // The text need not end with a zero, so its length is bounded by the entry's size. -2
        // stands for an id that is missing or no number.
        return text ? parseNumber(std::string(static_cast<char*>(text), strnlen(static_cast<char*>(text), size)), -2)
                    : -2;
    }

    const PlaneLock mLock;
    const uint8_t* mData = nullptr;
    size_t mSize = 0;
};

MetaRef copyOf(const camera_metadata* block) { return MetaRef(block ? copyMetadataStruct(block) : nullptr); }
MetaRef copyOf(int64_t holder) { return MetaRef(holder ? copyMetadata(holder) : nullptr); }

// A block with room for the entries of both.
MetaRef withRoomFor(const camera_metadata* block, const camera_metadata* more) {
    // The sum is enough even if no tag occurs in both: 40 entries and 3 more make room for 43.
    // Null means that the room could not be had or filled, and the caller's block is untouched.
    const size_t entries = get_camera_metadata_entry_count(block) + get_camera_metadata_entry_count(more);
    const size_t data = get_camera_metadata_data_count(block) + get_camera_metadata_data_count(more);
    const size_t size = calculate_camera_metadata_size(entries, data);
    MetaRef room(static_cast<camera_metadata*>(VYN_MALLOC(size)));
    if (!room || !place_camera_metadata(room.get(), size, entries, data) ||
        append_camera_metadata(room.get(), block) != 0)
        return nullptr;
    return room;
}

void replaceEntries(MetaRef& target, const camera_metadata* overriding) {
    const size_t count = get_camera_metadata_entry_count(overriding);
    if (!target || count == 0) return;
    // A block has a fixed capacity, so new tags need a larger one. If that fails, the work goes on
    // in the old block, where some entries may still find their place.
    if (MetaRef larger = withRoomFor(target.get(), overriding)) target = std::move(larger);
    for (size_t i = 0; i < count; ++i) {
        camera_metadata_ro_entry entry;
        // An entry without values is skipped and so doesn't clear the one in the target.
        if (get_camera_metadata_ro_entry(overriding, i, &entry) != 0 || entry.count == 0) continue;
        VYN_LOGI(LOGIC, "get seOverrideMetadata, entry.tag: 0x%x, count: %zu", entry.tag, entry.count);
        const int result =
            VYNMetadata::setMetadata(target.get(), entry.tag, entry.data.u8, static_cast<int>(entry.count));
        VYN_LOGI(LOGIC, "override seOverrideMetadata, res: %d", result);
    }
}

}  // namespace

FrameMetadata copyFrameMetadata(const FrameMetadataSources& from) {
    const MetadataBuffer buffer(from.buffer, from.physicalId);
    const bool usesPhysical =
        VYNJsonParser::getJsonValue<bool>("com.kelmar.vyn.use.physical.meta.for.capture", false, "");

    FrameMetadata copies;
    // With the setting on, a physical block in the buffer serves for both copies. Without one, the
    // buffer's logical block comes first, and physicHolder stands in for the logical copy only if
    // the buffer has neither.
    const camera_metadata* const logic = usesPhysical && buffer.physic ? buffer.physic : buffer.logic;
    const int64_t logicHolder =
        usesPhysical && !buffer.physic && from.physicHolder ? from.physicHolder : from.logicHolder;
    copies.logic = logic ? copyOf(logic) : copyOf(logicHolder);
    copies.physic = buffer.physic ? copyOf(buffer.physic) : copyOf(from.physicHolder);
    // Only one copy is changed: the physical one if there is any, otherwise the logical one.
    if (from.hasOverride && buffer.overriding)
        replaceEntries(copies.physic ? copies.physic : copies.logic, buffer.overriding);
    return copies;
}

bool haveSoundMetadata(const std::vector<image_info_t>& frames) {
    // An empty list counts as sound. One bad block, logical or physical, is enough to fail the
    // whole list.
    return std::all_of(frames.begin(), frames.end(), [](const image_info_t& frame) {
        return VYNMetadata::isSound(frame.logicMetadata) && VYNMetadata::isSound(frame.physicMetadata);
    });
}

}  // namespace android
