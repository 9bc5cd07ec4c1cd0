// Chooses the frame that is sharpest in the part that the picture will show.

#include "scoring/Score.h"

#include <pictral/companion/quillsr.h>

int sr_create_reference(SrCreate*, void** handle) {
    static char reference;  // nothing is kept from one burst to the next
    if (handle) *handle = &reference;
    return 1;  // no failure: the handle counts
}

int sr_set_extention(void*, int, void*) { return 0; }
int sr_set_extention_ptr(void*, int, int, int, int, void*, int, void*) { return 0; }

int sr_calc_reference(void*, SrFrame* frames, int count, int* index, SrRect* crop, SrExposure*) {
    if (!frames || !index) return -1;
    float best = 0;
    for (int i = 0; i < count; ++i) {
        const SrFrame& frame = frames[i];
        if (!frame.luma) continue;
        const bool isWide = frame.format == kSrP010;
        const Samples samples{static_cast<const uint8_t*>(frame.luma), frame.width, frame.height,
                              isWide ? 2 * frame.stride : frame.stride, isWide ? Samples::WORDS : Samples::BYTES};
        const bool isPart = crop && crop->width > 0 && crop->height > 0;
        const Area area =
            isPart ? Area{crop->left, crop->top, crop->width, crop->height} : Area{0, 0, frame.width, frame.height};
        const float sharpness = scoreOf(samples, area).sharpness;
        if (sharpness <= best) continue;
        best = sharpness;
        *index = i;
    }
    return 0;
}

int sr_destroy_reference(void*) { return 0; }
