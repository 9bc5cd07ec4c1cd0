/*
 * Wraps the GL names of framebuffers and textures in objects that can't be copied, so that two of
 * them don't end up holding one name. A flat texture gets its content from pixels or, as
 * GLTexture2DOES, from a hardware buffer through an EGL image; a GLTexture3D has its own or
 * borrows one. To draw into a texture, its id and target go to GLFramebuffer::attachTexture. Sizes
 * and types are a record beside GL's: changing a texture through its id doesn't update them.
 */
#pragma once

// Textures and framebuffers of the current context; see GLEngine for the thread that may use them.

#include <pictral/Export.h>

#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <GLES3/gl3.h>

struct AHardwareBuffer;

namespace android {

// Keeps no record of what is attached, so whoever attaches a texture has to keep it alive while
// the framebuffer is drawn to.
class PICTRAL_API GLFramebuffer {
public:
    GLFramebuffer();
    virtual ~GLFramebuffer();
    GLFramebuffer(const GLFramebuffer&) = delete;
    GLFramebuffer& operator=(const GLFramebuffer&) = delete;

    void bind() const;
    void attachTexture(GLuint texture, GLenum target) const;
    void setDrawBuffers(int count) const;  // 1 to 4
    void unBind() const;
    // Rectangles are two corners, not a corner and a size: 640 by 480 pixels at (10, 20) are 10,
    // 20, 650, 500.
    void blit(int srcX0, int srcY0, int srcX1, int srcY1, int dstX0, int dstY0, int dstX1, int dstY1, GLbitfield mask,
              GLenum filter) const;
    GLuint getID() const { return mId; }

private:
    // 0 is also GL's name for the default framebuffer, that of the context's surface, so binding
    // it is no error but sends drawing there.
    GLuint mId = 0;
};

class PICTRAL_API GLTexture2D {
public:
    GLTexture2D();  // a name only
    GLTexture2D(int width, int height, int internalFormat, GLenum format, GLenum type, int filter, const void* pixels);
    // Virtual, so that deleting a GLTexture2DOES through a GLTexture2D pointer runs its own
    // destructor, too.
    virtual ~GLTexture2D();
    GLTexture2D(const GLTexture2D&) = delete;
    GLTexture2D& operator=(const GLTexture2D&) = delete;

    void set(int width, int height, int internalFormat, GLenum format, GLenum type, int filter, const void* pixels);
    void recycle();  // the destructor does it, too

    GLuint getID() const { return m_TextureId; }
    GLenum getTarget() const { return m_Target; }
    int getWidth() const { return m_Width; }
    int getHeight() const { return m_Height; }
    GLenum getType() const { return m_Type; }

protected:
    // Protected because GLTexture2DOES has no name, target or size of its own and shares these.
    GLuint m_TextureId = 0;
    GLenum m_Target = 0;
    int m_Width = 0, m_Height = 0;
    GLenum m_Type = GL_UNSIGNED_BYTE;
};

// Shows a hardware buffer without copying it. Each set replaces what was shown; a null buffer shows nothing.
class PICTRAL_API GLTexture2DOES : public GLTexture2D {
public:
    GLTexture2DOES();
    GLTexture2DOES(EGLClientBuffer buffer, GLenum target, int width, int height, int filter);
    ~GLTexture2DOES() override;

    // Hides the base's set, so pixels can't be given to this type by a plain call.
    void set(EGLClientBuffer buffer, GLenum target, int width, int height, int filter);
    virtual void setBuffer(AHardwareBuffer* buffer, GLenum target, int width, int height, int filter);
    // Not virtual: a call through a GLTexture2D pointer runs the base's recycle, which knows
    // nothing of the image. Call it on this type.
    void recycle();
    bool isShowing() const { return m_Image != EGL_NO_IMAGE_KHR; }  // false also when the driver refused the buffer

private:
    void destroyImage();

    // Has no initial value here, so each constructor must set it. EGL destroys an image only with
    // the display that it was made on.
    EGLDisplay m_Display;
    EGLClientBuffer m_Buffer = nullptr;  // borrowed; the image holds what it needs
    EGLImageKHR m_Image = EGL_NO_IMAGE_KHR;
};

class PICTRAL_API GLTexture3D {
public:
    // The target may be another than GL_TEXTURE_3D, such as GL_TEXTURE_2D_ARRAY, where depth
    // counts the layers.
    GLTexture3D(GLuint texture, GLenum target, int width, int height, int depth);  // borrows the texture
    GLTexture3D(int width, int height, int depth, int internalFormat, GLenum format, GLenum type, int filter,
                const void* pixels);
    virtual ~GLTexture3D();
    GLTexture3D(const GLTexture3D&) = delete;
    GLTexture3D& operator=(const GLTexture3D&) = delete;

    void set(int width, int height, int depth, int internalFormat, GLenum format, GLenum type, int filter,
             const void* pixels);
    void recycle();

    GLuint getID() const { return m_TextureId; }
    GLenum getTarget() const { return m_Target; }
    int getWidth() const { return m_Width; }
    int getHeight() const { return m_Height; }
    int getDepth() const { return m_Depth; }

private:
    GLuint m_TextureId = 0;
    GLenum m_Target = GL_TEXTURE_3D;
    int m_Width = 0, m_Height = 0, m_Depth = 0;
    // Tells a texture made here from a borrowed one, which its lender still needs and deletes.
    bool m_IsOwned = false;
};

}  // namespace android
using android::GLFramebuffer;
using android::GLTexture2D;
using android::GLTexture2DOES;
using android::GLTexture3D;
