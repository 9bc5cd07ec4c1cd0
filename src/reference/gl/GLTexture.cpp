/*
 * Wraps framebuffers, 2D textures, textures over hardware buffers and 3D textures, each freeing
 * the GL objects it generated. Creating, changing and destroying them needs a current GL context.
 * The set() methods bind the texture, fill it and unbind it again, so they clear an earlier
 * binding on the active unit. The two macros make the extension headers declare their functions
 * and must come before the includes.
 */
#define EGL_EGLEXT_PROTOTYPES
#define GL_GLEXT_PROTOTYPES
#include <pictral/GLTexture.h>

#include <pictral/VYNCoreLog.h>

#include <GLES2/gl2ext.h>

#include <algorithm>
#include <iterator>
#include <utility>

namespace android {
namespace {

// Of the texture that is bound.
void setSampling(GLenum target, int filter) {
    // Only level 0 is ever filled, and GL's default filter wants mipmaps, so the texture would be
    // incomplete without this. The filter must not be a mipmap one.
    glTexParameteri(target, GL_TEXTURE_MIN_FILTER, filter);
    glTexParameteri(target, GL_TEXTURE_MAG_FILTER, filter);
    glTexParameteri(target, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glTexParameteri(target, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
}

// Clears the caller's id, so a second call does nothing.
void deleteTexture(GLuint& texture) {
    if (texture != 0) glDeleteTextures(1, &texture);
    texture = 0;
}

}  // namespace

// ---- framebuffers

GLFramebuffer::GLFramebuffer() {
    glGenFramebuffers(1, &mId);
    VYN_LOGE(OPEN_GL, "[ FBO ] gen: %d", mId);
}

GLFramebuffer::~GLFramebuffer() {
    if (mId != 0) glDeleteFramebuffers(1, &mId);
}

// Without an id the current binding stays, as binding 0 would select the default framebuffer.
void GLFramebuffer::bind() const {
    if (mId == 0) return;
    VYN_LOGI(OPEN_GL, "[ FBO ] bind: %d", mId);
    glBindFramebuffer(GL_FRAMEBUFFER, mId);
}

// Acts on the framebuffer that is bound at the moment, so bind() has to come first.
void GLFramebuffer::attachTexture(GLuint texture, GLenum target) const {
    if (texture == 0 || mId == 0) return;
    VYN_LOGI(OPEN_GL, "[ FBO ] attach texture: %d to: %d", texture, mId);
    glBindTexture(target, texture);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, target, texture, 0);
    glBindTexture(target, 0);
}

// The count is clamped to the table: 1 selects attachment 0 alone, 9 becomes 4, and a negative
// count becomes 0. It too applies to the bound framebuffer.
void GLFramebuffer::setDrawBuffers(int count) const {
    constexpr GLenum kAttachments[] = {GL_COLOR_ATTACHMENT0, GL_COLOR_ATTACHMENT1, GL_COLOR_ATTACHMENT2,
                                       GL_COLOR_ATTACHMENT3};
    glDrawBuffers(std::clamp<int>(count, 0, std::size(kAttachments)), kAttachments);
}

// Goes back to framebuffer 0, not to the one that was bound before.
void GLFramebuffer::unBind() const {
    VYN_LOGI(OPEN_GL, "[ FBO ] unbind: %d", mId);
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
}

// Copies from the bound read framebuffer to the bound draw framebuffer and does not use the id of
// this object. The caller binds both; bind() sets the two to the same one.
void GLFramebuffer::blit(int srcX0, int srcY0, int srcX1, int srcY1, int dstX0, int dstY0, int dstX1, int dstY1,
                         GLbitfield mask, GLenum filter) const {
    glBlitFramebuffer(srcX0, srcY0, srcX1, srcY1, dstX0, dstY0, dstX1, dstY1, mask, filter);
}

// ---- plain textures

GLTexture2D::GLTexture2D() { glGenTextures(1, &m_TextureId); }

GLTexture2D::GLTexture2D(int width, int height, int internalFormat, GLenum format, GLenum type, int filter,
                         const void* pixels)
    : GLTexture2D() {
    // Has to precede set(), which binds to this target.
    m_Target = GL_TEXTURE_2D;
    set(width, height, internalFormat, format, type, filter, pixels);
}

GLTexture2D::~GLTexture2D() { recycle(); }

// Replaces the storage under the same id. Null pixels reserve the space with undefined content.
void GLTexture2D::set(int width, int height, int internalFormat, GLenum format, GLenum type, int filter,
                      const void* pixels) {
    m_Width = width;
    m_Height = height;
    m_Type = type;
    glBindTexture(m_Target, m_TextureId);
    glTexImage2D(m_Target, 0, internalFormat, width, height, 0, format, type, pixels);
    setSampling(m_Target, filter);
    glBindTexture(m_Target, 0);
    VYN_LOGE(OPEN_GL, "m_Width: %d, m_Height: %d, m_TextureId: %d, m_Type: %d", m_Width, m_Height, m_TextureId, m_Type);
}

void GLTexture2D::recycle() { deleteTexture(m_TextureId); }

// ---- hardware buffers as textures

GLTexture2DOES::GLTexture2DOES() : m_Display(eglGetDisplay(EGL_DEFAULT_DISPLAY)) {}

GLTexture2DOES::GLTexture2DOES(EGLClientBuffer buffer, GLenum target, int width, int height, int filter)
    : GLTexture2DOES() {
    set(buffer, target, width, height, filter);
}

// The base destructor would free only the texture, so the image is released here; it then finds id
// 0 and does nothing.
GLTexture2DOES::~GLTexture2DOES() { recycle(); }

void GLTexture2DOES::set(EGLClientBuffer buffer, GLenum target, int width, int height, int filter) {
    m_Target = target;
    m_Width = width;
    m_Height = height;
    VYN_LOGE(OPEN_GL, "m_Width: %d, m_Height: %d, m_TextureId: %d", m_Width, m_Height, m_TextureId);
    m_Buffer = buffer;
    // Drops the image of the previous buffer before a new one is made. A null buffer stops after
    // this, with the new size and target already stored.
    destroyImage();
    if (!m_Buffer) return;
    // For Android native buffers the extension demands EGL_NO_CONTEXT here.
    m_Image = eglCreateImageKHR(m_Display, EGL_NO_CONTEXT, EGL_NATIVE_BUFFER_ANDROID, m_Buffer, nullptr);
    glBindTexture(target, m_TextureId);
    // The texture uses the memory of the buffer itself; no pixels are copied.
    glEGLImageTargetTexture2DOES(target, m_Image);
    setSampling(target, filter);
    glBindTexture(target, 0);
}

// A null buffer is passed on as null, so that set() only releases the old image.
void GLTexture2DOES::setBuffer(AHardwareBuffer* buffer, GLenum target, int width, int height, int filter) {
    set(buffer ? eglGetNativeClientBufferANDROID(buffer) : nullptr, target, width, height, filter);
}

void GLTexture2DOES::recycle() {
    GLTexture2D::recycle();
    destroyImage();
}

void GLTexture2DOES::destroyImage() {
    // The field is cleared in the same step, so the image is destroyed once however often this
    // runs.
    if (m_Image != EGL_NO_IMAGE_KHR) eglDestroyImageKHR(m_Display, std::exchange(m_Image, EGL_NO_IMAGE_KHR));
}

// ---- tables of colours

GLTexture3D::GLTexture3D(GLuint texture, GLenum target, int width, int height, int depth)
    : m_TextureId(texture), m_Target(target), m_Width(width), m_Height(height), m_Depth(depth) {}

// Generates its own texture and marks it as owned, unlike the constructor above, which takes an id
// from elsewhere.
GLTexture3D::GLTexture3D(int width, int height, int depth, int internalFormat, GLenum format, GLenum type, int filter,
                         const void* pixels)
    : m_IsOwned(true) {
    glGenTextures(1, &m_TextureId);
    set(width, height, depth, internalFormat, format, type, filter, pixels);
}

GLTexture3D::~GLTexture3D() { recycle(); }

void GLTexture3D::set(int width, int height, int depth, int internalFormat, GLenum format, GLenum type, int filter,
                      const void* pixels) {
    m_Width = width;
    m_Height = height;
    m_Depth = depth;
    glBindTexture(m_Target, m_TextureId);
    glTexImage3D(m_Target, 0, internalFormat, width, height, depth, 0, format, type, pixels);
    setSampling(m_Target, filter);
    glBindTexture(m_Target, 0);
}

// Deletes only an owned texture; a borrowed id is left to its owner. The flag is cleared in the
// same step, so the destructor does nothing after an explicit call.
void GLTexture3D::recycle() {
    if (!std::exchange(m_IsOwned, false)) return;
    deleteTexture(m_TextureId);
}

}  // namespace android
