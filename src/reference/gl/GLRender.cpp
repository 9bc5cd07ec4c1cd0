/*
 * Draws an external YUV texture as RGB into another texture, and writes the pixels of a texture to
 * a file for debugging. The constructor compiles the programs and records a full-screen quad in a
 * vertex array, which draw() then only has to bind. copyTexture() attaches the destination to the
 * shared framebuffer and lets draw() fill it. All of it, the destructor included, needs the GL
 * context current on the calling thread.
 */
#include <pictral/GLRender.h>

#include <pictral/VYNCoreLog.h>
#include <pictral/VynBuffer.h>

#include <GLES2/gl2ext.h>

#include <cstdio>
#include <cstring>
#include <memory>
#include <string>

namespace android {
namespace {

// The folder has to exist already, since fopen() creates the file but no directories.
constexpr char kDumpFolder[] = "/sdcard/Android/data/com.kelmar.camera/files/gldump/";

// dump2DTexture() compares with the text of the default case, so the two must change together.
const char* targetName(const GLTexture2D& texture) {
    switch (texture.getTarget()) {
        case GL_TEXTURE_2D:
            return "GL_TEXTURE_2D";
        case GL_TEXTURE_EXTERNAL_OES:
            return "GL_TEXTURE_EXTERNAL_OES";
        default:
            return "NOT DEFINE";
    }
}

// Taking the array by reference keeps its full size: twelve floats give 48 bytes. The buffer stays
// bound, which the attribute calls after it in the constructor depend on.
template <class T, size_t N>
void fill(GLenum target, GLuint buffer, const T (&values)[N]) {
    glBindBuffer(target, buffer);
    glBufferData(target, sizeof(values), values, GL_STATIC_DRAW);
}

}  // namespace

// Locations 0 and 1 are the ones the constructor fills. The flip of y cancels the one in
// vTexCoors: the corner at (-1, -1) has (0, 1) there and samples at (0, 0).
const char GLRender::GL3_VERTX_SHADER[] = R"(#version 300 es
layout(location = 0) in vec4 a_Position;
layout(location = 1) in vec2 a_texCoord;
out vec2 v_texCoord;
void main() {
    gl_Position = a_Position;
    v_texCoord = vec2(a_texCoord.x, 1.0 - a_texCoord.y);
}
)";

const char GLRender::GL3_FRAGMENT_SHADER_2D_TEXTURE[] = R"(#version 300 es
#extension GL_OES_EGL_image_external_essl3 : require
precision mediump float;
in vec2 v_texCoord;
layout(location = 0) out vec4 outColor;
uniform sampler2D uTextureSampler;
void main() {
    outColor = texture(uTextureSampler, v_texCoord);
}
)";

// This sampler returns the stored YUV values unconverted, so the shader itself chooses the matrix.
// Without the required extensions it does not compile, and init() leaves the program with id 0.
const char GLRender::GL3_FRAGMENT_SHADER_OES_TEXTURE[] = R"(#version 300 es
#extension GL_OES_EGL_image_external_essl3 : require
#extension GL_EXT_YUV_target : require
precision mediump float;
in vec2 v_texCoord;
layout(location = 0) out vec4 outColor;
uniform highp __samplerExternal2DY2YEXT uTextureSampler;
void main() {
    vec4 color = texture(uTextureSampler, v_texCoord);
    outColor.rgb = yuv_2_rgb(color.rgb, itu_601_full_range);
    outColor.a = 1.0;
}
)";

// Corners in the order bottom left, bottom right, top left, top right; vTexCoors and indices
// follow the same order.
const float GLRender::vVertices[] = {-1, -1, 0, 1, -1, 0, -1, 1, 0, 1, 1, 0};
const float GLRender::vTexCoors[] = {0, 1, 1, 1, 0, 0, 1, 0};
// Two triangles that share the diagonal from corner 1 to corner 2, both wound counterclockwise.
const uint16_t GLRender::indices[] = {0, 1, 2, 1, 3, 2};

GLRender::GLRender() {
    VYN_LOGE(OPEN_GL, "[ GLRender ] construct");
    m2DProgram.init(GL3_VERTX_SHADER, GL3_FRAGMENT_SHADER_2D_TEXTURE);
    mExternalProgram.init(GL3_VERTX_SHADER, GL3_FRAGMENT_SHADER_OES_TEXTURE);
    mSampler = mExternalProgram.getUniformLocation("uTextureSampler");

    glGenBuffers(3, mBuffers);
    glGenVertexArrays(1, &mVertexArray);
    // From here on the vertex array records the attribute pointers and the index buffer.
    glBindVertexArray(mVertexArray);
    fill(GL_ARRAY_BUFFER, mBuffers[0], vVertices);
    mExternalProgram.enableVertexAttribArray(0, 3, GL_FLOAT, false, 3 * sizeof(float), nullptr);
    fill(GL_ARRAY_BUFFER, mBuffers[1], vTexCoors);
    mExternalProgram.enableVertexAttribArray(1, 2, GL_FLOAT, false, 2 * sizeof(float), nullptr);
    // Harmless to the attributes, since each pointer has kept its own buffer. The index binding
    // belongs to the vertex array itself, so that buffer must stay bound until the array is
    // released.
    glBindBuffer(GL_ARRAY_BUFFER, 0);
    fill(GL_ELEMENT_ARRAY_BUFFER, mBuffers[2], indices);
    glBindVertexArray(0);
    VYN_LOGE(OPEN_GL, "[ GLRender ] construct X!");
}

GLRender::~GLRender() {
    VYN_LOGE(OPEN_GL, "[ GLRender ] destruct");
    if (mBuffers[0] != 0) glDeleteBuffers(3, mBuffers);
    if (mVertexArray != 0) glDeleteVertexArrays(1, &mVertexArray);
    VYN_LOGE(OPEN_GL, "[ GLRender ] destruct X!");
}

// Draws into whatever was last attached to mFramebuffer, so copyTexture() attaches the destination
// first. The viewport takes the size of the source; nothing is scaled to the size of the
// destination.
void GLRender::draw(GLTexture2D* source) {
    if (!source || !isUsable()) return;
    mExternalProgram.setViewport(0, 0, source->getWidth(), source->getHeight());
    mExternalProgram.beginDraw();
    mFramebuffer.bind();
    glBindVertexArray(mVertexArray);
    // The source must be an external texture: GL refuses to bind a texture to a target other than
    // its first.
    mExternalProgram.setTarget(mSampler, 0, source->getID(), GL_TEXTURE_EXTERNAL_OES);
    glDrawElements(GL_TRIANGLES, std::size(indices), GL_UNSIGNED_SHORT, nullptr);
    // Must come before the index buffer is unbound, or the vertex array would lose its indices for
    // the next draw.
    glBindVertexArray(0);
    glBindBuffer(GL_ARRAY_BUFFER, 0);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, 0);
    glBindTexture(GL_TEXTURE_EXTERNAL_OES, 0);
}

void GLRender::copyTexture(GLTexture2D* source, GLTexture2D* destination) {
    if (!source || !destination) return;
    VYN_LOGI(OPEN_GL, "[GLRender] copyTexture, src %s texture: %d - wxh: %d x %d, to dst %s texture: %d - wxh: %d x %d",
             targetName(*source), source->getID(), source->getWidth(), source->getHeight(), targetName(*destination),
             destination->getID(), destination->getWidth(), destination->getHeight());
    mFramebuffer.bind();
    mFramebuffer.attachTexture(destination->getID(), destination->getTarget());
    draw(source);
    mFramebuffer.unBind();
    VYN_LOGI(OPEN_GL, "[GLRender] copyTexture X!");
}

// Takes 2D and external textures only. The index goes into the file name, and a dump with the same
// target and index overwrites the earlier one.
void GLRender::dump2DTexture(GLTexture2D* texture, int index) {
    const bool isKnown = texture && texture->getID() != 0 && strcmp(targetName(*texture), "NOT DEFINE") != 0;
    if (!isKnown) {
        VYN_LOGE(OPEN_GL, "[GLRender] invalid texture can not dump!");
        return;
    }
    const char* const target = targetName(*texture);
    // A framebuffer of its own leaves the attachment of mFramebuffer as it was.
    const GLFramebuffer framebuffer;
    framebuffer.bind();
    framebuffer.attachTexture(texture->getID(), texture->getTarget());
    VYN_LOGI(OPEN_GL, "[GLRender] dump texture is %d, target: %s", texture->getID(), target);

    // Pixels are read with 4 bytes each, whatever part of them is then written.
    const size_t pixels = size_t(texture->getWidth()) * size_t(texture->getHeight());
    // At 640 x 480, 1228800 bytes are written for a 2D texture and 460800 for an external one.
    const size_t size = texture->getTarget() == GL_TEXTURE_2D ? pixels * 4 : pixels * 3 / 2;
    const std::unique_ptr<void, NativeFree> data(VYN_MALLOC(pixels * 4));
    if (!data) {
        VYN_LOGE(OPEN_GL, "malloc failed!!!");
        framebuffer.unBind();
        return;
    }
    // If the read fails, GL leaves the block as it is, and the file then holds zeros instead of
    // old memory.
    memset(data.get(), 0, pixels * 4);
    glReadPixels(0, 0, texture->getWidth(), texture->getHeight(), GL_RGBA, texture->getType(), data.get());
    framebuffer.unBind();

    const std::string path = std::string(kDumpFolder) + "dump_" + target + "_texture" + std::to_string(index);
    const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path.c_str(), "w"), fclose);
    // A short write ends in the same message as a file that could not be opened.
    if (!file || fwrite(data.get(), 1, size, file.get()) != size) VYN_LOGE(OPEN_GL, "open %s failed", path.c_str());
}

}  // namespace android
