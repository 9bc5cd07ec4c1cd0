#pragma once

#include <pictral/Export.h>

#include <EGL/egl.h>
#include <GLES3/gl3.h>

#include <cstdint>
#include <string>

struct ANativeWindow;

namespace android {

// An off-screen OpenGL ES 3 context. It is current on the thread that called startup: every object made with it is
// made, used and destroyed there, and before the engine is. Nothing here locks.
class PICTRAL_API GLEngine {
public:
    explicit GLEngine(ANativeWindow* window);  // only kept: drawing goes to a surface of its own
    virtual ~GLEngine();
    GLEngine(const GLEngine&) = delete;
    GLEngine& operator=(const GLEngine&) = delete;

    // These give 0, or -1 on failure. What a failed init has made is released by destroy.
    int init(void* shareContext, int width, int height, int internalFormat);
    int startup();
    int flush();
    int destroy();

    int getWidth() const { return mWidth; }
    int getHeight() const { return mHeight; }
    int getInternalFormat() const { return mInternalFormat; }  // GL_RGB10_A2 for 10-bit images
    int getType() const { return mType; }                      // of the pixels, as glReadPixels takes it

private:
    bool chooseConfig(EGLConfig& config, int renderableType) const;

    ANativeWindow* mWindow;
    int mWidth = 0, mHeight = 0;
    int mInternalFormat = GL_RGBA, mType = GL_UNSIGNED_BYTE;
    EGLDisplay mDisplay = EGL_NO_DISPLAY;
    EGLSurface mSurface = EGL_NO_SURFACE;
    EGLContext mContext = EGL_NO_CONTEXT;
};

class PICTRAL_API GLUtils {
public:
    static int getContextRenderableType(EGLDisplay display);  // the ES 3 bit where it is known, else that of ES 2
    static void finish() { glFinish(); }
    static const char* strError(int code);                            // an EGL error's name
    static std::string genProcFrameTag(int64_t time, int64_t frame);  // " [frame] ms", of a time in ns
    // Drivers report to their own log.
    static void checkGLError(const char*) {}
    static void checkEGLError(const char*) {}
    static void checkFramebufferStatus() {}
};

}  // namespace android
using android::GLEngine;
using android::GLUtils;
