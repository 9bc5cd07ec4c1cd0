// Debug copies of what the base-frame library of turbo-fusion bursts gets: the frames, and a text with all numbers.

#include "reference/select/TurboSelection.h"

#include "encode/EncodeDump.h"

#include <pictral/IspInterface.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNFormatConverter.h>

#include <algorithm>
#include <cstdio>
#include <memory>

namespace android {
namespace {

using Selection = VYNRefFrameSelector::TurboSelection;

// Width of the shading grid, equal to kColumns in getTurboShadingTable. The two must change
// together, or the rows printed here no longer match the stored ones.
constexpr int kLscColumns = 17;

// Deleter for unique_ptr, which does not call it for a null pointer, so a failed fopen does not
// reach fclose.
struct FileClose {
    void operator()(FILE* file) const { fclose(file); }
};

class Lines {
public:
    // Appends one "name:value" line and returns the object so that calls can be chained.
    // std::to_string writes floating-point values with six decimals: 1.5f becomes 1.500000, while
    // an int 100 stays 100.
    template <class T>
    Lines& add(const std::string& name, T value) {
        text += name + ":" + std::to_string(value) + "\n";
        return *this;
    }
    std::string text;
};

}  // namespace

// Writes the parameter text, then the raw pixels, then optionally a converted picture. slot finds
// the frame in the burst and input is its number at the library, which the file names carry. The
// planes come from the caller, whose lock must still be held.
void Selection::checkTurboInputSelectParamDump(const VynBufferPlanes& planes, int slot, int input) {
    if (refFrameDump == 0) return;
    saveParametes(input, settings.identity + "_refframe_" + std::to_string(planes.width) + "x" +
                             std::to_string(planes.height) + ".txt");
    const VynBufferPlane& raw = planes.planes[0];
    // Row stride times scanline includes padding, so the file can be larger than width and height
    // suggest. The cast comes before the multiplication to keep the product in size_t.
    dumpBytes(raw.data, static_cast<size_t>(raw.rowStride) * raw.scanline, "refframe/%s_refframe_master_%ux%u_%02d.raw",
              settings.identity.c_str(), planes.width, planes.height, input);
    if (yuvDump == 0) return;
    const bool isQuad = featureType == FEATURE_TYPE_TRIZQBC || featureType == FEATURE_TYPE_TRIZ2DQBC ||
                        featureType == FEATURE_TYPE_TRNZSL_IZQBC;
    // A copy of the frame record, so that pointing it at the binned image leaves the burst's own
    // entry unchanged.
    VYNBufferInfo frame = data.vynInputBuff[slot];
    BufferRef binned;
    if (isQuad) {
        // binned is declared outside this block because dumpYuv still reads its buffer below.
        binned.reset(static_cast<AHardwareBuffer*>(VYNFormatConverter::quad2binning(frame)));
        if (!binned) return;
        frame.imageBuffer = binned.get();
    }
    dumpYuv(frame, slot, "master", input);
}

// Counterpart for frames that are not given to the library. feed() holds no lock on them, so this
// method takes its own; if locking fails nothing is written.
void Selection::dumpSlave(int slot) {
    const PlaneLock lock(data.vynInputBuff[slot].imageBuffer, kLockRead);
    if (!lock) return;
    const VynBufferPlanes& planes = lock.planes;
    dumpBytes(planes.planes[0].data, static_cast<size_t>(planes.planes[0].rowStride) * planes.planes[0].scanline,
              "refframe/%s_refframe_slave_%ux%u_%02d.raw", settings.identity.c_str(), planes.width, planes.height,
              slot);
    saveParametes(slot, settings.identity + "_refframe_" + std::to_string(planes.width) + "x" +
                            std::to_string(planes.height) + ".txt");
    if (yuvDump != 0) dumpYuv(data.vynInputBuff[slot], slot, "slave", slot);
}

// Converts one raw frame to YUV and writes it. frame supplies the pixels, while the output size
// comes from the burst's own buffer in slot, even if frame points to a binned copy. number appears
// in the file name alone.
void Selection::dumpYuv(const VYNBufferInfo& frame, int slot, const char* kind, int number) {
    VynBufferDesc desc;
    camVynBufferDesc(data.vynInputBuff[slot].imageBuffer, &desc);
    void* image = nullptr;
    if (b2yProcess(&data, frame, &image, nullptr, static_cast<int>(desc.width), static_cast<int>(desc.height), slot,
                   nullptr, false) != 0)
        return;
    const BufferRef yuv(static_cast<AHardwareBuffer*>(image));
    // Declared after yuv and therefore destroyed before it, so the lock ends while the buffer
    // reference still exists.
    const PlaneLock lock(yuv.get(), kLockRead);
    if (!lock) return;
    const VynBufferPlane& luma = lock.planes.planes[0];
    // The size covers the whole image but the start is plane 0, so this relies on the chroma
    // following the luma in memory. Stride and scanline go into the name because a reader needs
    // them to find the chroma.
    dumpBytes(luma.data, lock.planes.size, "refframe/%s_refframe_%s_%ux%u_%02d_%ux%u.yuv", settings.identity.c_str(),
              kind, lock.planes.width, lock.planes.height, number, luma.rowStride, luma.scanline);
}

// One text for the burst, to which each frame adds its own.
void Selection::saveParametes(int input, const std::string& name) {
    const GrfRawInfo& info = rawInfo;
    const auto& places = gainPlaces(info.rawFormat);
    // Reverses the reordering done in prepareCapture by searching for the position at which a
    // colour was stored. With places {1, 0, 3, 2}, red (0) is found at position 1, so wbGain[1] is
    // the red gain. Each row of places holds 0 to 3, so the search finds its colour.
    const auto gainOf = [&](int colour) {
        return info.wbGain[std::find(std::begin(places), std::end(places), colour) - std::begin(places)];
    };
    constexpr int kRed = 0, kBlue = 3;
    Lines lines;
    // The version header belongs once at the top of the text, hence input 0.
    if (input == 0 && settings.version) {
        lines.text = std::string("ARC_TFR_GRF_Version:") + settings.version + "\n";
        lines.add("ARC_TFR_GRF Algorithm Args, identity", data.identity);
    }
    lines.text += "[InputFrameIndex:" + std::to_string(input) + "]\n";
    lines.add("redGain", gainOf(kRed)).add("blueGain", gainOf(kBlue));
    lines.add("totalGain", info.totalGain).add("sensorGain", info.sensorGain).add("ispGain", info.ispGain);
    lines.add("EV[" + std::to_string(input) + "]", evOf(info, input));
    // A total gain of 1 counts as ISO 100: sensor gain 4 and ISP gain 1.5 give 600.
    lines.add("ISO", info.sensorGain * info.ispGain * 100).add("shutter", info.shutter);
    lines.add("luxIndex", info.luxIndex).add("expIndex", info.expIndex);
    for (int i = 0; i < 4; ++i) lines.add("blackLevel[" + std::to_string(i) + "]", info.blackLevel[i]);
    // The per-frame arrays have kRecorded entries; later inputs print 0 instead of reading past
    // the end.
    lines.add("adrc_gain", info.drcGain).add("darkBoostGain", input < kRecorded ? settings.darkBoostGain[input] : 0);
    lines.add("sceneMode", settings.sceneMode()).add("inputMode", settings.inputMode);
    lines.add("raw_format", info.rawFormat).add("device_orientation", settings.deviceOrientation);
    lines.add("CCT", input < kRecorded ? settings.cct[input] : 0).add("face_cnt", settings.faceCount);
    lines.add("grf_flickermode", settings.flickerMode).add("Livephoto_mode", settings.livePhotoMode);
    lines.add("grf_algmode", settings.algMode).add("bEnableLSC", info.enableLsc);
    lines.add("LscChannelLength", settings.lscRows * kLscColumns).add("lsc_width", kLscColumns);
    lines.add("lsc_height", settings.lscRows);
    constexpr const char* kChannels[] = {"R", "Gr", "Gb", "B"};
    // Channels are stored one after another, each row by row. With 13 rows a channel has 13 * 17 =
    // 221 values, and with 0 rows just the headings appear.
    for (int channel = 0; channel < 4; ++channel) {
        lines.text += std::string(" =======LSC Table ") + kChannels[channel] + "=======\n";
        for (int row = 0; row < settings.lscRows; ++row) {
            for (int column = 0; column < kLscColumns; ++column)
                lines.text += std::to_string(info.lsc[channel][row * kLscColumns + column]) + ",";
            lines.text += "\n";
        }
    }

    // fopen creates a missing file but not a missing directory, so this must come first.
    VYNDump::createDumpDirectory(std::string(VYNDump::getDumpPath()) + "refframe/");
    const std::string path = VYNDump::getDumpPath() + ("refframe/" + name);
    // Append mode lets the frames of a burst gather in one text. Opening it for plain writing
    // would leave the last frame alone in it.
    const std::unique_ptr<FILE, FileClose> file(fopen(path.c_str(), "a+"));
    if (!file) {
        VYN_LOGE(LOGIC, "failed to write dump to: %s", path.c_str());
        return;
    }
    fputs(lines.text.c_str(), file.get());
    VYN_LOGI(LOGIC, "success write dump to refframe: %s", path.c_str());
}

}  // namespace android
