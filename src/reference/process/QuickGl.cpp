/*
 * Moves a quick picture's YUV image into a GL texture, where algorithms work on it, and back into
 * its hardware buffer. toTexture binds the buffer as an external texture and copies it into the
 * first of two textures; toBuffer writes the slot's current texture back, and endPicture drops
 * both. The slot's textureId tells where the image is: zero means in the buffer. GL errors pile up
 * in the context, so they are cleared before a step whose own errors are to count.
 */
#include "reference/process/QuickGl.h"

#include "image/AlignSamples.h"
#include "model/CaptureImages.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>

#include <GLES2/gl2ext.h>

#include <algorithm>
#include <cstring>
#include <utility>

namespace android {
namespace {

constexpr uint32_t kRgba = 3, kRgba10 = 0x8059;  // as the converter names them

// The worst error since it was asked for last. From GL_OUT_OF_MEMORY on something wasn't drawn; algorithms may leave
// others that mean nothing.
GLenum worstError() {
    constexpr int kKinds = 8;  // a lost context has errors without end
    GLenum worst = GL_NO_ERROR;
    for (int i = 0; i < kKinds; ++i) {
        const GLenum error = glGetError();
        if (error == GL_NO_ERROR) break;
        // The numbers of GL's errors serve as a ranking: GL_INVALID_OPERATION (0x0502) lies below
        // GL_OUT_OF_MEMORY (0x0505), GL_INVALID_FRAMEBUFFER_OPERATION (0x0506) above it.
        worst = std::max(worst, error);
    }
    return worst;
}

}  // namespace

std::unique_ptr<QuickGl> QuickGl::make(int width, int height, int internalFormat) {
    std::unique_ptr<QuickGl> made(new QuickGl);
    if (made->mEngine.init(nullptr, width, height, internalFormat) != 0 || made->mEngine.startup() != 0) return nullptr;
    // The passes need the context that startup has made current. They are declared behind the
    // engine, as the textures are, and so are destroyed before it.
    made->mPasses = std::make_unique<Passes>();
    made->mPasses->reference.setBuffer(nullptr, GL_TEXTURE_EXTERNAL_OES, width, height, GL_LINEAR);
    const bool isUsable =
        made->mPasses->copy.isUsable() && made->mPasses->toYuv.isUsable() && worstError() == GL_NO_ERROR;
    return isUsable ? std::move(made) : nullptr;
}

bool QuickGl::fits(int width, int height, int internalFormat) const {
    return mEngine.getWidth() == width && mEngine.getHeight() == height &&
           mEngine.getInternalFormat() == internalFormat;
}

bool QuickGl::takes(AHardwareBuffer* image) const {
    VynBufferDesc desc;
    camVynBufferDesc(image, &desc);
    return getDataType(desc.format) == DATA_TYPE_YUV && desc.format != kYv12 &&
           static_cast<int>(desc.width) == mEngine.getWidth() && static_cast<int>(desc.height) == mEngine.getHeight();
}

std::unique_ptr<GLTexture2D> QuickGl::newTexture() const {
    return std::make_unique<GLTexture2D>(mEngine.getWidth(), mEngine.getHeight(), mEngine.getInternalFormat(), GL_RGBA,
                                         mEngine.getType(), GL_LINEAR, nullptr);
}

bool QuickGl::toTexture(VYNBufferInfo& slot) {
    // The image is in a texture already, and copying the buffer again would overwrite what
    // algorithms have drawn.
    if (slot.textureId != 0) return true;
    alignSamples(slot.imageBuffer, true);  // as the driver reads them
    worstError();                          // of others
    const int width = mEngine.getWidth(), height = mEngine.getHeight();
    mPasses->reference.setBuffer(slot.imageBuffer, GL_TEXTURE_EXTERNAL_OES, width, height, GL_LINEAR);
    if (mPasses->reference.isShowing()) {
        // Made with a picture's first call and kept until endPicture. The slot gets both names:
        // the one with the image, and a second of the same size and format.
        for (auto& texture : mTextures)
            if (!texture) texture = newTexture();
        mPasses->copy.copyTexture(&mPasses->reference, mTextures[0].get());
    }
    // Errors were cleared above, so even a minor one here comes from binding, making textures or
    // copying, and counts as a refusal.
    if (!mPasses->reference.isShowing() || worstError() != GL_NO_ERROR) {
        VYN_LOGE(OPEN_GL, "the driver doesn't take the image: %p", static_cast<void*>(slot.imageBuffer));
        alignSamples(slot.imageBuffer, false);
        return false;
    }
    slot.textureId = mTextures[0]->getID();
    slot.textureIdAlt = mTextures[1]->getID();
    VYN_LOGI(LOGIC, "create texture: [%d %d], size: %dx%d", slot.textureId, slot.textureIdAlt, width, height);
    return true;
}

// The driver writes 10-bit images whatever the texture's pixels are; the converter would take 8 bits for 10.
bool QuickGl::toBuffer(VYNBufferInfo& slot) {
    if (slot.textureId == 0) return true;
    const int width = mEngine.getWidth(), height = mEngine.getHeight();
    VynBufferDesc desc;
    camVynBufferDesc(slot.imageBuffer, &desc);
    bool isBack;
    if (is10Bit(desc.format)) {
        // Minor errors that algorithms left don't stop the way back, but asking also clears them.
        // The check behind the pass thus counts the pass's own errors alone.
        isBack = worstError() < GL_OUT_OF_MEMORY;
        // The external texture still shows the slot's buffer since toTexture, so drawing into it
        // writes the image itself.
        if (isBack) mPasses->toYuv.process(slot.textureId, mPasses->reference.getID(), 0, 0, width, height);
        isBack = isBack && worstError() == GL_NO_ERROR;
        alignSamples(slot.imageBuffer, false);
    } else {
        isBack = texture2yuv(static_cast<int>(slot.textureId), width, height, mEngine.getInternalFormat(),
                             mEngine.getType(), slot.imageBuffer) == 0;
    }
    if (!isBack) VYN_LOGE(OPEN_GL, "the driver doesn't give the image back: %p", static_cast<void*>(slot.imageBuffer));
    VYN_LOGI(LOGIC, "convert texture: [%d] to hardwarebuffer: %p, size: %dx%d", slot.textureId,
             static_cast<void*>(slot.imageBuffer), width, height);
    // Cleared after a failure too: the image counts as back in its buffer, and a second call does
    // nothing and returns true.
    slot.textureId = 0;
    return isBack;
}

void QuickGl::endPicture(VYNBufferInfo& slot) {
    slot.textureIdAlt = 0;
    if (!mTextures[0]) return;
    for (auto& texture : mTextures) texture.reset();
    mPasses->reference.setBuffer(nullptr, GL_TEXTURE_EXTERNAL_OES, mEngine.getWidth(), mEngine.getHeight(), GL_LINEAR);
}

BufferRef QuickGl::copyOfTexture(const VYNBufferInfo& slot) {
    VynBufferDesc desc;
    camVynBufferDesc(slot.imageBuffer, &desc);
    AHardwareBuffer* made = nullptr;
    if (VYNMemTrace::HardwareBuff::allocate(desc.width, desc.height, desc.format, &made, kImageUsage, __FILE_NAME__,
                                            __LINE__) != 0)
        return nullptr;
    BufferRef copy(made);
    // Reads the texture and leaves the slot as it is, so the picture can go on being worked on.
    const int status = texture2yuv(static_cast<int>(slot.textureId), mEngine.getWidth(), mEngine.getHeight(),
                                   mEngine.getInternalFormat(), mEngine.getType(), made);
    return status == 0 ? std::move(copy) : nullptr;
}

int QuickGl::texture2yuv(int texture, int width, int height, int internalFormat, int type, AHardwareBuffer* image) {
    if (texture == 0 || width <= 0 || height <= 0 || worstError() >= GL_OUT_OF_MEMORY) return -1;
    // Both pixel formats take four bytes. The sum is done in size_t: 4000x3000 gives rows of 16000
    // bytes and 48000000 in all.
    const size_t row = size_t{4} * static_cast<uint32_t>(width), size = row * static_cast<uint32_t>(height);
    const std::unique_ptr<void, NativeFree> pixels(VYN_MALLOC(size));
    const PlaneLock lock(image, kLockReadWrite);
    // The converter gets the whole plane to fill, so an image larger than the texture is refused
    // before anything is written.
    if (!pixels || !lock || static_cast<int>(lock.planes.width) > width ||
        static_cast<int>(lock.planes.height) > height)
        return -1;
    memset(pixels.get(), 0, size);
    {
        const GLFramebuffer framebuffer;
        framebuffer.bind();
        framebuffer.attachTexture(static_cast<GLuint>(texture), GL_TEXTURE_2D);
        glReadPixels(0, 0, width, height, GL_RGBA, static_cast<GLenum>(type), pixels.get());
        framebuffer.unBind();
    }
    // Asked before the conversion, so that a failed read leaves the image as it was.
    if (worstError() != GL_NO_ERROR) return -1;
    const buffer_info_t bitmap{pixels.get(),
                               internalFormat == GL_RGB10_A2 ? kRgba10 : kRgba,
                               static_cast<uint32_t>(width),
                               static_cast<uint32_t>(height),
                               static_cast<uint32_t>(row),
                               {}};
    VYNFormatConverter::rgba2yuv420spNeon(bitmap, lock.planes);
    return 0;
}

}  // namespace android
