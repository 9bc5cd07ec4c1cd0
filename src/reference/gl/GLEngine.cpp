/*
 * Sets up offscreen EGL rendering: a display, a pbuffer surface and a context for each engine.
 * init() creates them, startup() makes them current on the calling thread, flush() swaps, and
 * destroy() takes them down. A set mDisplay marks an engine that holds a share of the display, and
 * the other methods test it first. All engines use the same default display, so a count under a
 * mutex decides when it may end. The GLUtils helpers pick the ES level and format codes and times
 * for logs.
 */
#include <pictral/GLEngine.h>

#include <pictral/VYNCoreLog.h>

#include <cstring>
#include <mutex>

namespace android {
namespace {

// Bits for EGL_RENDERABLE_TYPE, as chooseConfig() passes them on.
constexpr int kEs2Bit = 4, kEs3Bit = 0x40;

// Ending the display ends it for the whole process, so the last engine does it.
constinit std::mutex displayMutex;  // over displayUsers, and while the display begins or ends
int displayUsers = 0;

// Logs and gives -1, so that init() can fail in one statement.
int failed(const char* call) {
    VYN_LOGE(OPEN_GL, "[GLEngine] init error: %s failed!!!", call);
    return -1;
}

}  // namespace

GLEngine::GLEngine(ANativeWindow* window) : mWindow(window) {}
GLEngine::~GLEngine() { destroy(); }

// A second call starts over with a fresh surface and context. If a step after the display fails,
// what exists so far stays in the fields, and destroy(), the destructor or the next init()
// releases it.
int GLEngine::init(void* shareContext, int width, int height, int internalFormat) {
    if (mDisplay != EGL_NO_DISPLAY) destroy();
    mWidth = width;
    mHeight = height;
    mInternalFormat = internalFormat;
    // Ten-bit colour is packed into one 32-bit word per pixel, so it needs the packed type; other
    // formats use one byte per channel.
    mType = internalFormat == GL_RGB10_A2 ? GL_UNSIGNED_INT_2_10_10_10_REV : GL_UNSIGNED_BYTE;

    {
        const std::lock_guard lock(displayMutex);
        const EGLDisplay display = eglGetDisplay(EGL_DEFAULT_DISPLAY);
        if (display == EGL_NO_DISPLAY) return failed("eglGetDisplay");
        if (!eglInitialize(display, nullptr, nullptr)) return failed("eglInitialize");
        // Set together with the count under one lock: destroy() lowers the count only if mDisplay
        // is set, so the two must change together.
        mDisplay = display;
        ++displayUsers;
    }
    const int renderableType = GLUtils::getContextRenderableType(mDisplay);
    EGLConfig config;
    if (!chooseConfig(config, renderableType)) return -1;

    const EGLint surface[] = {
        EGL_WIDTH,          width,          EGL_HEIGHT, height, EGL_TEXTURE_TARGET, EGL_NO_TEXTURE,
        EGL_TEXTURE_FORMAT, EGL_NO_TEXTURE, EGL_NONE};
    mSurface = eglCreatePbufferSurface(mDisplay, config, surface);
    if (mSurface == EGL_NO_SURFACE) return failed("eglCreatePbufferSurface");
    constexpr EGLint kContext[] = {EGL_CONTEXT_CLIENT_VERSION, 3, EGL_NONE};
    // With a share context, textures made there can be used here too; null shares nothing.
    mContext = eglCreateContext(mDisplay, config, shareContext, kContext);
    if (mContext == EGL_NO_CONTEXT) return failed("eglCreateContext");
    VYN_LOGE(OPEN_GL,
             "[GLEngine] init OK, render es version: %d, width: %d, height: %d, m_InternalFormat: %d, m_Type: %d",
             renderableType, mWidth, mHeight, mInternalFormat, mType);
    return 0;
}

// EGL treats the colour sizes as minimums, so the config may have more bits than asked for. Only
// the first match is taken.
bool GLEngine::chooseConfig(EGLConfig& config, int renderableType) const {
    const bool isWide = mInternalFormat == GL_RGB10_A2;
    const EGLint colour = isWide ? 10 : 8, alpha = isWide ? 2 : 8;
    const EGLint wanted[] = {
        EGL_RED_SIZE,   colour, EGL_GREEN_SIZE,      colour,         EGL_BLUE_SIZE,    colour,
        EGL_ALPHA_SIZE, alpha,  EGL_RENDERABLE_TYPE, renderableType, EGL_SURFACE_TYPE, EGL_PBUFFER_BIT,
        EGL_NONE};
    EGLint count = 0;
    // failed() gives -1, so the comparison is false: it logs and reports the failure in one
    // expression.
    if (!eglChooseConfig(mDisplay, wanted, &config, 1, &count)) return failed("eglChooseConfig") == 0;
    // EGL can succeed with no match at all, and config is then not set, so the count has to be
    // checked as well.
    if (count < 1) VYN_LOGE(OPEN_GL, "[GLEngine] init error: numConfigs < 1!!!");
    return count >= 1;
}

int GLEngine::startup() {
    // The context becomes current for the calling thread only, so GL work has to follow on that
    // same thread.
    if (mDisplay == EGL_NO_DISPLAY || !eglMakeCurrent(mDisplay, mSurface, mSurface, mContext)) return -1;
    VYN_LOGE(OPEN_GL, "[GLEngine] startup OK");
    return 0;
}

int GLEngine::flush() {
    if (mDisplay == EGL_NO_DISPLAY || !eglSwapBuffers(mDisplay, mSurface)) return -1;
    VYN_LOGE(OPEN_GL, "[GLEngine] flush OK");
    return 0;
}

// Can be called repeatedly: without a display, only the plain fields are reset. Call it on the
// thread that used the context, since another thread cannot release it from there.
int GLEngine::destroy() {
    if (mDisplay != EGL_NO_DISPLAY) {
        const std::lock_guard lock(displayMutex);
        // Released first, because EGL puts off destroying a context or surface while it is
        // current.
        eglMakeCurrent(mDisplay, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
        if (mContext != EGL_NO_CONTEXT) eglDestroyContext(mDisplay, mContext);
        if (mSurface != EGL_NO_SURFACE) eglDestroySurface(mDisplay, mSurface);
        eglReleaseThread();
        // With two engines, the first destroy() lowers the count to 1 and leaves the display
        // alive; the second reaches 0 and ends it.
        if (--displayUsers == 0) eglTerminate(mDisplay);
        mDisplay = EGL_NO_DISPLAY;
        mSurface = EGL_NO_SURFACE;
        mContext = EGL_NO_CONTEXT;
    }
    mWindow = nullptr;
    mWidth = mHeight = 0;
    VYN_LOGE(OPEN_GL, "[GLEngine] destroy OK");
    return 0;
}

// The ES3 bit came to EGL with this extension, so it is only asked for where the extension is
// listed. A failed query falls back to ES2.
int GLUtils::getContextRenderableType(EGLDisplay display) {
    const char* extensions = eglQueryString(display, EGL_EXTENSIONS);
    return extensions && strstr(extensions, "EGL_KHR_create_context") ? kEs3Bit : kEs2Bit;
}

const char* GLUtils::strError(int code) {
    constexpr const char* kNames[] = {"EGL_SUCCESS",       "EGL_NOT_INITIALIZED",     "EGL_BAD_ACCESS",
                                      "EGL_BAD_ALLOC",     "EGL_BAD_ATTRIBUTE",       "EGL_BAD_CONFIG",
                                      "EGL_BAD_CONTEXT",   "EGL_BAD_CURRENT_SURFACE", "EGL_BAD_DISPLAY",
                                      "EGL_BAD_MATCH",     "EGL_BAD_NATIVE_PIXMAP",   "EGL_BAD_NATIVE_WINDOW",
                                      "EGL_BAD_PARAMETER", "EGL_BAD_SURFACE",         "EGL_CONTEXT_LOST"};
    // The names stand in the order of the consecutive EGL codes: EGL_BAD_ACCESS is EGL_SUCCESS + 2
    // and finds entry 2. A code below EGL_SUCCESS wraps to a huge unsigned number and ends as
    // UNKNOWN.
    const unsigned index = static_cast<unsigned>(code) - EGL_SUCCESS;
    return index < std::size(kNames) ? kNames[index] : "UNKNOWN";
}

// Frame 12 at 3456789 ns gives " [12] 3": the division drops the rest of the millisecond.
std::string GLUtils::genProcFrameTag(int64_t time, int64_t frame) {
    constexpr int64_t kNsPerMs = 1'000'000;
    return " [" + std::to_string(frame) + "] " + std::to_string(time / kNsPerMs);
}

}  // namespace android
