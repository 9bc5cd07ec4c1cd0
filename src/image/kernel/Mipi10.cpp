#include "image/kernel/Mipi10.h"

#include "image/kernel/VectorTypes.h"

namespace jov {
namespace {

void unpackGroup(const uint8_t* group, uint16_t* pixels) {
    uint8_t bytes[kMipiBytes];
    memcpy(bytes, group, sizeof(bytes));
    for (int i = 0; i < kMipiPixels; ++i) store(pixels + i, uint16_t(bytes[i] << 2 | (bytes[4] >> 2 * i & 3)));
}

void packGroup(const uint16_t* pixels, uint8_t* group) {
    uint8_t lower = 0;
    for (int i = 0; i < kMipiPixels; ++i) {
        const auto pixel = load<uint16_t>(pixels + i);
        group[i] = pixel >> 2;
        lower |= (pixel & 3) << 2 * i;
    }
    group[4] = lower;
}

}  // namespace

void unpackMipi10(const uint8_t* groups, uint16_t* pixels, ptrdiff_t count) {
    // Two groups at a time are read with the 6 bytes behind them, which must belong to the row.
    const ptrdiff_t last = count - 2;
    while (count > 0 && (count > last || count % 2)) {
        --count;
        unpackGroup(groups + kMipiBytes * count, pixels + kMipiPixels * count);
    }
    while (count > 0) {
        count -= 2;
        const auto bytes = load<U8x16>(groups + kMipiBytes * count);
        // The upper bits of each pixel above the lower ones of its group; a multiplication brings those of the pixel to
        // bits 6 and 7.
        const auto both = U16x8(__builtin_shufflevector(bytes, bytes, 4, 0, 4, 1, 4, 2, 4, 3, 9, 5, 9, 6, 9, 7, 9, 8));
        const U16x8 lower = both * U16x8{64, 16, 4, 1, 64, 16, 4, 1} >> 6 & 3;
        store(pixels + kMipiPixels * count, U16x8((both >> 6 & 0x3FC) | lower));
    }
}

void packMipi10(const uint16_t* pixels, uint8_t* groups, ptrdiff_t count) {
    ptrdiff_t i = 0;
    // Two groups at a time are written with 6 bytes more, which the next ones replace.
    for (; i + 4 <= count; i += 2) {
        const auto eight = load<U16x8>(pixels + kMipiPixels * i);
        auto lower = U64x2((eight & 3) * U16x8{1, 4, 16, 64, 1, 4, 16, 64});
        lower |= lower >> 32;
        lower |= lower >> 16;
        store(groups + kMipiBytes * i, __builtin_shufflevector(U8x16(eight >> 2), U8x16(lower), 0, 2, 4, 6, 16, 8, 10,
                                                               12, 14, 24, -1, -1, -1, -1, -1, -1));
    }
    for (; i < count; ++i) packGroup(pixels + kMipiPixels * i, groups + kMipiBytes * i);
}

}  // namespace jov
