/*
 * Converts an RGBA texture to YUV by drawing it into an external texture, with the conversion done
 * in the fragment shader. The constructor builds the program and looks up its inputs once, and
 * process() then runs for any pair of textures. Constructor, process() and destructor all need the
 * GL context to be current.
 */
#include <pictral/GLRender.h>

#include <pictral/VYNMemTrace.h>

#include <GLES2/gl2ext.h>

namespace android {
namespace {

constexpr char kVertexShader[] = R"(#version 300 es
layout(location = 0) in vec4 a_position;
layout(location = 1) in vec2 a_texcoord;
out vec2 v_texcoord;
void main() {
    gl_Position = a_position;
    v_texcoord = a_texcoord;
}
)";

// The yuv output hands Y, U and V to the driver, which stores them in the target's layout. A
// formulaType other than 1 or 2 passes the colour through. In RGB2YUV white gives about (1, 0.5,
// 0.5), as 0.5 is the neutral chroma.
constexpr char kFragmentShader[] = R"(#version 300 es
#extension GL_OES_EGL_image_external_essl3 : require
#extension GL_EXT_YUV_target : require
precision highp float;
#define YUV420SP_YUV444 0
#define YUV_RGB_GL601FULL 1
#define YUV_RGB_SELFDEFINE 2
in vec2 v_texcoord;
uniform highp sampler2D srcTexture;
uniform int formulaType;
layout(yuv) out highp vec4 outColor;
vec4 RGB2YUV(vec4 rgb) {
    return vec4(0.298822 * rgb.r + 0.586815 * rgb.g + 0.114363 * rgb.b,
                -0.172486 * rgb.r - 0.338720 * rgb.g + 0.511206 * rgb.b + 0.5,
                0.511545 * rgb.r - 0.428112 * rgb.g - 0.083434 * rgb.b + 0.5, rgb.a);
}
void main() {
    vec4 rgbColor = texture(srcTexture, v_texcoord);
    if (formulaType == YUV_RGB_GL601FULL)
        outColor = vec4(rgb_2_yuv(rgbColor.rgb, itu_601_full_range), rgbColor.a);
    else if (formulaType == YUV_RGB_SELFDEFINE)
        outColor = RGB2YUV(rgbColor);
    else
        outColor = rgbColor;
}
)";
// Has to stay equal to YUV_RGB_GL601FULL in the shader.
constexpr int kGl601Full = 1;

// Strip order: the last two corners form the second triangle with the one before them. kTexCoords
// pairs with it corner by corner, without a flip.
constexpr float kPositions[] = {-1, -1, 1, -1, -1, 1, 1, 1};
constexpr float kTexCoords[] = {0, 0, 1, 0, 0, 1, 1, 1};

}  // namespace

GLRenderRgba2Yuv::GLRenderRgba2Yuv() : mProgram(VYN_NEW(GLShaderProgram)) {
    mProgram->init(kVertexShader, kFragmentShader);
    mPosition = mProgram->getAttribLocation("a_position");
    mTexCoord = mProgram->getAttribLocation("a_texcoord");
    mSource = mProgram->getUniformLocation("srcTexture");
}

GLRenderRgba2Yuv::~GLRenderRgba2Yuv() { VYN_DELETE(mProgram); }

void GLRenderRgba2Yuv::process(GLuint source, GLuint destination, int x, int y, int width, int height) {
    // Deleted on return, which also puts the binding back to framebuffer 0.
    const GLFramebuffer framebuffer;
    framebuffer.bind();
    framebuffer.attachTexture(destination, GL_TEXTURE_EXTERNAL_OES);
    framebuffer.setDrawBuffers(1);
    // False if the program did not build; the destination is then left undrawn.
    if (mProgram->beginDraw()) {
        mProgram->setViewport(x, y, width, height);
        // These are pointers to client memory, which ES 3 accepts only with no array buffer and no
        // vertex array bound. Stride 0 means tightly packed.
        mProgram->enableVertexAttribArray(mPosition, 2, GL_FLOAT, false, 0, kPositions);
        mProgram->enableVertexAttribArray(mTexCoord, 2, GL_FLOAT, false, 0, kTexCoords);
        mProgram->setTarget(mSource, 0, source, GL_TEXTURE_2D);
        mProgram->set("formulaType", kGl601Full);
        mProgram->endDraw(GL_TRIANGLE_STRIP, 0, 4);
        mProgram->disableVertexAttribArray(mPosition);
        mProgram->disableVertexAttribArray(mTexCoord);
        glBindTexture(GL_TEXTURE_2D, 0);
    }
    // Waits for the GPU, so the destination is complete when the caller goes on to use it.
    glFinish();
}

}  // namespace android
