// OpenGL ES on hardware buffers, with a driver that knows no such thing. An external texture is an ordinary one that
// holds luma, Cb and Cr of each pixel as its colours: filled from the buffer when it is attached, and written back by
// glFinish when something was drawn into it. The linker sends some calls of the library and of companions to the
// functions __wrap_..., which tell the driver so.

#define EGL_EGLEXT_PROTOTYPES
#define GL_GLEXT_PROTOTYPES
#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <GLES3/gl3.h>

#include <GLES2/gl2ext.h>
#include <dlfcn.h>
#include <link.h>
#include <system/graphics.h>
#include <vndk/hardware_buffer.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "Shared.h"
#include "standin.h"

namespace {

std::atomic<bool> present = true;
constinit standin::Failures failures;

// Of what a call needs memory for. The driver refuses a size below 0, and does nothing.
template <class Size>
Size sizeOrFailure(Size size) {
    return failures.next() ? -1 : size;
}

// Compiled shaders would be written below the user's home. Later than here other threads may read the environment.
[[maybe_unused]] const int noShaderCache = setenv("MESA_SHADER_CACHE_DISABLE", "true", 0);
#ifdef __SANITIZE_THREAD__
// The sanitiser doesn't see how the driver's own threads wait for each other.
[[maybe_unused]] const int noDriverThreads = setenv("LP_NUM_THREADS", "0", 0);
#endif

// ---- pixels

struct Pixels {
    uint32_t width, height;
    bool isWide;                  // 10-bit samples, in the high bits of their words
    std::vector<uint32_t> words;  // luma lowest, then Cb and Cr, with 8 or 10 bits each

    GLenum format() const { return isWide ? GL_RGB10_A2 : GL_RGBA8; }
    GLenum type() const { return isWide ? GL_UNSIGNED_INT_2_10_10_10_REV : GL_UNSIGNED_BYTE; }
};

template <class Sample>
struct Image {
    static constexpr bool kIsWide = sizeof(Sample) == 2;
    static constexpr uint32_t kBits = kIsWide ? 10 : 8, kShift = kIsWide ? 6 : 0, kMask = (1 << kBits) - 1;
    const AHardwareBuffer_Planes& planes;

    Sample& at(int plane, uint32_t x, uint32_t y) const {
        const auto& from = planes.planes[plane];
        return *reinterpret_cast<Sample*>(static_cast<char*>(from.data) + size_t{y} * from.rowStride +
                                          size_t{x} * from.pixelStride);
    }
    void read(Pixels& pixels) const {
        constexpr uint32_t kOpaque = ~0u << 3 * kBits;
        uint32_t* out = pixels.words.data();
        for (uint32_t y = 0; y < pixels.height; ++y)
            for (uint32_t x = 0; x < pixels.width; ++x) {
                const uint32_t luma = at(0, x, y) >> kShift, cb = at(1, x / 2, y / 2) >> kShift,
                               cr = at(2, x / 2, y / 2) >> kShift;
                *out++ = luma | cb << kBits | cr << 2 * kBits | kOpaque;
            }
    }
    void write(const Pixels& pixels) const {
        const auto word = [&](uint32_t x, uint32_t y) {
            return pixels.words[size_t{std::min(y, pixels.height - 1)} * pixels.width + std::min(x, pixels.width - 1)];
        };
        for (uint32_t y = 0; y < pixels.height; ++y)
            for (uint32_t x = 0; x < pixels.width; ++x)
                at(0, x, y) = static_cast<Sample>((word(x, y) & kMask) << kShift);
        for (uint32_t y = 0; y < pixels.height; y += 2)
            for (uint32_t x = 0; x < pixels.width; x += 2) {
                const uint32_t block[] = {word(x, y), word(x + 1, y), word(x, y + 1), word(x + 1, y + 1)};
                for (int plane : {1, 2}) {
                    uint32_t sum = 2;
                    for (const uint32_t each : block) sum += each >> plane * kBits & kMask;
                    at(plane, x / 2, y / 2) = static_cast<Sample>(sum / 4 << kShift);
                }
            }
    }
};

// Calls the function with the buffer's image of 4:2:0 samples; false for other formats.
template <class F>
bool withImage(AHardwareBuffer* buffer, Pixels& pixels, F function) {
    constexpr uint64_t kReadWrite = 0x33;
    AHardwareBuffer_Desc desc{};
    AHardwareBuffer_describe(buffer, &desc);
    AHardwareBuffer_Planes planes{};
    if (AHardwareBuffer_lockPlanes(buffer, kReadWrite, -1, nullptr, &planes) != 0) return false;
    const bool isYuv = planes.planeCount == 3;
    pixels.width = desc.width;
    pixels.height = desc.height;
    pixels.isWide = planes.planes[0].pixelStride == 2;
    pixels.words.resize(size_t{desc.width} * desc.height);
    if (isYuv && pixels.isWide)
        function(Image<uint16_t>{planes});
    else if (isYuv)
        function(Image<uint8_t>{planes});
    AHardwareBuffer_unlock(buffer, nullptr);
    return isYuv;
}

// ---- images, which keep a reference on their buffers

struct Shown {
    AHardwareBuffer* buffer;
    EGLContext context = EGL_NO_CONTEXT;  // of the texture that shows it
    GLuint texture = 0;
    bool isDrawn = false;
};

struct Images {
    std::mutex mutex;  // over the map
    std::map<EGLImageKHR, Shown> all;

    static Images& get() {
        static Images& forEver = *new Images;
        return forEver;
    }
};

class BoundFramebuffer {  // for reading a texture; then the former one is bound again
public:
    explicit BoundFramebuffer(GLuint texture) {
        glGetIntegerv(GL_FRAMEBUFFER_BINDING, &mFormer);
        glGenFramebuffers(1, &mName);
        glBindFramebuffer(GL_FRAMEBUFFER, mName);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
    }
    ~BoundFramebuffer() {
        glBindFramebuffer(GL_FRAMEBUFFER, static_cast<GLuint>(mFormer));
        glDeleteFramebuffers(1, &mName);
    }
    BoundFramebuffer(const BoundFramebuffer&) = delete;
    BoundFramebuffer& operator=(const BoundFramebuffer&) = delete;

private:
    GLint mFormer = 0;
    GLuint mName = 0;
};

void writeBack(const Shown& image) {
    Pixels pixels{};
    withImage(image.buffer, pixels, [&](const auto& planes) {
        const BoundFramebuffer framebuffer(image.texture);
        if (glCheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE) return;
        glReadPixels(0, 0, static_cast<GLsizei>(pixels.width), static_cast<GLsizei>(pixels.height), GL_RGBA,
                     pixels.type(), pixels.words.data());
        planes.write(pixels);
    });
}

// ---- the display

// The driver is unloaded with its display, and a leak check then can't tell whose blocks are left. So driver and EGL
// library stay.
// The names are read letter by letter, unwatched: the thread sanitiser doesn't see the lock under which they are
// written.
__attribute__((no_sanitize("thread"))) int listDrivers(dl_phdr_info* info, size_t, void* names) {
    std::string name;
    for (const char* letter = info->dlpi_name; letter && *letter; ++letter) name += *letter;
    if (name.ends_with("_dri.so") || name.find("libEGL_mesa") != name.npos)
        static_cast<std::vector<std::string>*>(names)->push_back(name);
    return 0;
}

// The list of libraries is locked while it is walked: opening one then would wait for whoever opens another.
void keepDriversLoaded() {
    std::vector<std::string> names;
    dl_iterate_phdr(listDrivers, &names);
    for (const std::string& name : names) dlopen(name.c_str(), RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
}

EGLDisplay displayWithoutScreen() {
    const EGLDisplay display = eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
    static std::once_flag kept;
    std::call_once(kept, [display] {
        if (display == EGL_NO_DISPLAY || !eglInitialize(display, nullptr, nullptr)) return;
        keepDriversLoaded();
    });
    return display;
}

// ---- shaders

constexpr char kYuvFunctions[] = R"(
const int itu_601_full_range = 0;
highp vec3 yuv_2_rgb(highp vec3 yuv, int standard) {
    highp float cb = yuv.y - 128.0 / 255.0, cr = yuv.z - 128.0 / 255.0;
    return vec3(yuv.x + 1.402 * cr, yuv.x - 0.344136 * cb - 0.714136 * cr, yuv.x + 1.772 * cb);
}
highp vec3 rgb_2_yuv(highp vec3 rgb, int standard) {
    highp float luma = dot(rgb, vec3(0.299, 0.587, 0.114));
    return vec3(luma, (rgb.z - luma) / 1.772 + 128.0 / 255.0, (rgb.x - luma) / 1.402 + 128.0 / 255.0);
}
)";

void replaceAll(std::string& text, std::string_view from, std::string_view to) {
    for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) text.replace(at, from.size(), to);
}

size_t lineEnd(const std::string& text, size_t at) { return std::min(text.find('\n', at), text.size() - 1) + 1; }

// What GL_EXT_YUV_target offers, in plain GLSL.
void withoutYuvTarget(std::string& source) {
    const size_t name = source.find("GL_EXT_YUV_target");
    if (name == source.npos) return;
    const size_t line = source.rfind('\n', name) + 1;
    source.erase(line, lineEnd(source, name) - line);
    replaceAll(source, "__samplerExternal2DY2YEXT", "sampler2D");
    replaceAll(source, "layout(yuv)", "layout(location = 0)");
    const size_t last = std::max(source.rfind("#extension") + 1, source.rfind("#version") + 1);
    source.insert(last == 0 ? 0 : lineEnd(source, last), kYuvFunctions);
}

GLenum known(GLenum target) { return target == GL_TEXTURE_EXTERNAL_OES ? GL_TEXTURE_2D : target; }

}  // namespace

extern "C" {

EGLClientBuffer eglGetNativeClientBufferANDROID(const AHardwareBuffer* buffer) {
    return const_cast<AHardwareBuffer*>(buffer);
}

EGLImageKHR eglCreateImageKHR(EGLDisplay, EGLContext, EGLenum target, EGLClientBuffer buffer, const EGLint*) {
    if (!present || target != EGL_NATIVE_BUFFER_ANDROID || !buffer) return EGL_NO_IMAGE_KHR;
    static std::atomic<uintptr_t> last = 0;
    const auto image = reinterpret_cast<EGLImageKHR>(++last);
    AHardwareBuffer_acquire(static_cast<AHardwareBuffer*>(buffer));
    std::lock_guard lock(Images::get().mutex);
    Images::get().all[image] = {static_cast<AHardwareBuffer*>(buffer)};
    return image;
}

EGLBoolean eglDestroyImageKHR(EGLDisplay, EGLImageKHR image) {
    std::lock_guard lock(Images::get().mutex);
    const auto found = Images::get().all.find(image);
    if (found == Images::get().all.end()) return EGL_FALSE;
    AHardwareBuffer_release(found->second.buffer);
    Images::get().all.erase(found);
    return EGL_TRUE;
}

void glEGLImageTargetTexture2DOES(GLenum, GLeglImageOES name) {
    std::lock_guard lock(Images::get().mutex);
    const auto found = Images::get().all.find(name);
    if (found == Images::get().all.end()) return;
    Shown& image = found->second;
    GLint texture = 0;
    glGetIntegerv(GL_TEXTURE_BINDING_2D, &texture);
    image.texture = static_cast<GLuint>(texture);
    image.context = eglGetCurrentContext();
    Pixels pixels{};
    if (!withImage(image.buffer, pixels, [&](const auto& planes) { planes.read(pixels); })) return;
    glTexImage2D(GL_TEXTURE_2D, 0, static_cast<GLint>(pixels.format()),
                 sizeOrFailure(static_cast<GLsizei>(pixels.width)), static_cast<GLsizei>(pixels.height), 0, GL_RGBA,
                 pixels.type(), pixels.words.data());
}

EGLDisplay __wrap_eglGetDisplay(EGLNativeDisplayType display) {
    if (!present) return EGL_NO_DISPLAY;
    return display == EGL_DEFAULT_DISPLAY ? displayWithoutScreen() : eglGetDisplay(display);
}

void __wrap_glBindTexture(GLenum target, GLuint texture) { glBindTexture(known(target), texture); }

void __wrap_glTexImage2D(GLenum target, GLint level, GLint internalFormat, GLsizei width, GLsizei height, GLint border,
                         GLenum format, GLenum type, const void* pixels) {
    glTexImage2D(target, level, internalFormat, sizeOrFailure(width), height, border, format, type, pixels);
}

void __wrap_glBufferData(GLenum target, GLsizeiptr size, const void* data, GLenum usage) {
    glBufferData(target, sizeOrFailure(size), data, usage);
}

void __wrap_glReadPixels(GLint x, GLint y, GLsizei width, GLsizei height, GLenum format, GLenum type, void* pixels) {
    glReadPixels(x, y, sizeOrFailure(width), height, format, type, pixels);
}

void __wrap_glTexParameteri(GLenum target, GLenum name, GLint value) { glTexParameteri(known(target), name, value); }

void __wrap_glFramebufferTexture2D(GLenum target, GLenum attachment, GLenum textureTarget, GLuint texture,
                                   GLint level) {
    glFramebufferTexture2D(target, attachment, known(textureTarget), texture, level);
    if (textureTarget != GL_TEXTURE_EXTERNAL_OES) return;
    std::lock_guard lock(Images::get().mutex);
    for (auto& [name, image] : Images::get().all)
        if (image.texture == texture && image.context == eglGetCurrentContext()) image.isDrawn = true;
}

void __wrap_glShaderSource(GLuint shader, GLsizei count, const GLchar* const* texts, const GLint* lengths) {
    std::string source;
    for (GLsizei i = 0; i < count; ++i)
        source += lengths && lengths[i] >= 0 ? std::string(texts[i], static_cast<size_t>(lengths[i])) : texts[i];
    withoutYuvTarget(source);
    const GLchar* text = source.c_str();
    glShaderSource(shader, 1, &text, nullptr);
}

void __wrap_glFinish() {
    glFinish();
    std::lock_guard lock(Images::get().mutex);
    for (auto& [name, image] : Images::get().all) {
        if (!image.isDrawn || image.context != eglGetCurrentContext()) continue;
        writeBack(image);
        image.isDrawn = false;
    }
}

}  // extern "C"

void standin::gl(bool isPresent) { present = isPresent; }

void standin::failGl(int after, int count) { failures.plan(after, count); }
