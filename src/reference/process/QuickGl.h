#pragma once

#include <pictral/GLEngine.h>
#include <pictral/GLRender.h>
#include <pictral/GLTexture.h>
#include <pictral/PictralData.h>
#include <pictral/VynBuffer.h>

#include <memory>

namespace android {

// The GL context in which algorithms work on quick pictures, and one picture's way through it. The thread that made it
// uses and destroys it.
class QuickGl {
public:
    // Null when the driver can't do what the passes need.
    static std::unique_ptr<QuickGl> make(int width, int height, int internalFormat);

    const GLEngine& engine() const { return mEngine; }
    bool fits(int width, int height, int internalFormat) const;
    bool takes(AHardwareBuffer* image) const;  // YUV images of the context's size

    // The slot's image goes into its current texture, and back into its buffer. In a texture it stays until toBuffer.
    bool toTexture(VYNBufferInfo& slot);   // false, with the image where it is, when the driver refuses the buffer
    bool toBuffer(VYNBufferInfo& slot);    // false, with the image as it went, when the driver can't give it back
    void endPicture(VYNBufferInfo& slot);  // behind toBuffer: forgets the textures

    BufferRef copyOfTexture(const VYNBufferInfo& slot);  // an image like the slot's; null without memory

    // Of an RGBA texture that is at least as large as the image; 0, or -1 with the image untouched.
    static int texture2yuv(int texture, int width, int height, int internalFormat, int type, AHardwareBuffer* image);

private:
    struct Passes {  // only with a current context
        GLTexture2DOES reference;
        GLRender copy;
        GLRenderRgba2Yuv toYuv;
    };
    QuickGl() = default;
    std::unique_ptr<GLTexture2D> newTexture() const;

    GLEngine mEngine{nullptr};
    std::unique_ptr<Passes> mPasses;
    std::unique_ptr<GLTexture2D> mTextures[2];  // of the current picture
};

}  // namespace android
using android::QuickGl;
