#pragma once

// Passes between the YUV images of the camera and RGBA textures, in which algorithms work. The first row of a source
// lands in the first row of its destination. See GLEngine for the thread that may use them.

#include <pictral/GLShaderProgram.h>
#include <pictral/GLTexture.h>

#include <cstdint>

namespace android {

// Copies a hardware buffer's texture into an RGBA texture of the same size.
class PICTRAL_API GLRender {
public:
    GLRender();
    ~GLRender();
    GLRender(const GLRender&) = delete;
    GLRender& operator=(const GLRender&) = delete;

    bool isUsable() const { return mExternalProgram.getID() != 0; }
    bool render(GLTexture2D*) { return true; }
    void draw(GLTexture2D* source);  // into the destination of the last copy
    void copyTexture(GLTexture2D* source, GLTexture2D* destination);
    void dump2DTexture(GLTexture2D* texture, int index);  // into the application's folder

    static const char GL3_VERTX_SHADER[];
    static const char GL3_FRAGMENT_SHADER_2D_TEXTURE[];
    static const char GL3_FRAGMENT_SHADER_OES_TEXTURE[];
    static const float vVertices[12];
    static const float vTexCoors[8];
    static const uint16_t indices[6];

private:
    GLShaderProgram m2DProgram, mExternalProgram;
    GLFramebuffer mFramebuffer;
    GLuint mBuffers[3]{};  // positions, texture coordinates, indices
    GLuint mVertexArray = 0;
    int mSampler = -1;
};

// Draws an RGBA texture into the texture of a hardware buffer.
class PICTRAL_API GLRenderRgba2Yuv {
public:
    GLRenderRgba2Yuv();
    virtual ~GLRenderRgba2Yuv();
    GLRenderRgba2Yuv(const GLRenderRgba2Yuv&) = delete;
    GLRenderRgba2Yuv& operator=(const GLRenderRgba2Yuv&) = delete;

    bool isUsable() const { return mProgram->getID() != 0; }
    void process(GLuint source, GLuint destination, int x, int y, int width, int height);  // the buffer is then ready

private:
    GLShaderProgram* mProgram;  // owned
    int mPosition, mTexCoord, mSource;
};

}  // namespace android
using android::GLRender;
using android::GLRenderRgba2Yuv;
