/*
 * Builds a GL program from shader sources or from a saved binary and owns its id. A failure on the
 * way ends in id 0, for which beginDraw() returns false, so callers can test there instead of
 * after init(). Every change of the id goes through replace(), which frees the old program.
 * Uniforms act on the program in use, so beginDraw() comes before them and before the draw.
 */
#include <pictral/GLShaderProgram.h>

#include <pictral/VYNCoreLog.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <cstdio>
#include <memory>

namespace android {
namespace {

constexpr int kGuessedLogSize = 4096;

// A traced block of text; null without memory.
using Text = std::unique_ptr<char, NativeFree>;
// The first byte is cleared so that the block reads as an empty string if GL writes nothing into
// it.
Text newText(int size) {
    Text text(static_cast<char*>(VYN_MALLOC(static_cast<size_t>(size))));
    if (text)
        *text = 0;
    else
        VYN_LOGE(OPEN_GL, "mallco fail!!!");
    return text;
}

// A failed query leaves 0, which callers read as not linked or as empty.
int valueOf(GLuint program, GLenum which) {
    GLint value = 0;
    glGetProgramiv(program, which, &value);
    return value;
}

// Null if there is no log or no memory, so callers must test it before printing.
Text programLog(GLuint program) {
    const int length = valueOf(program, GL_INFO_LOG_LENGTH);
    if (length < 1) return nullptr;
    Text text = newText(length);
    if (text) glGetProgramInfoLog(program, length, nullptr, text.get());
    return text;
}

void logCompileError(GLuint shader, GLenum type) {
    GLint length = 0;
    glGetShaderiv(shader, GL_INFO_LOG_LENGTH, &length);
    if (length < 1) {
        VYN_LOGE(OPEN_GL, "[ GLShaderProgram ] Guessing at GL_INFO_LOG_LENGTH size\n");
        // A driver may report no length and still have a message, so a block of fixed size is
        // tried.
        length = kGuessedLogSize;
    }
    const Text text = newText(length);
    if (!text) return;
    glGetShaderInfoLog(shader, length, nullptr, text.get());
    VYN_LOGE(OPEN_GL, "[ GLShaderProgram ] Could not compile shader %d:\n%s\n", type, text.get());
}

}  // namespace

GLShaderProgram::~GLShaderProgram() { replace(0); }

// The new program already exists when the old one is deleted. If building it failed, the old one
// goes all the same and the id becomes 0.
GLuint GLShaderProgram::replace(GLuint program) {
    if (mId != 0) glDeleteProgram(mId);
    return mId = program;
}

GLuint GLShaderProgram::init(const char* vertexSource, const char* fragmentSource) {
    return replace(createProgram(vertexSource, fragmentSource));
}

GLuint GLShaderProgram::init(const void* binary, GLenum format, int length) {
    return replace(createProgram(binary, format, length));
}

// Gives 0 on failure with the shader already deleted, so the caller has nothing to clean up.
GLuint GLShaderProgram::loadShader(GLenum type, const char* source) {
    const GLuint shader = glCreateShader(type);
    if (shader == 0) return 0;
    glShaderSource(shader, 1, &source, nullptr);
    glCompileShader(shader);
    GLint isCompiled = 0;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &isCompiled);
    if (isCompiled) return shader;
    logCompileError(shader, type);
    glDeleteShader(shader);
    return 0;
}

GLuint GLShaderProgram::createProgram(const char* vertexSource, const char* fragmentSource) {
    const GLuint vertex = loadShader(GL_VERTEX_SHADER, vertexSource);
    if (vertex == 0) {
        VYN_LOGE(OPEN_GL, "[ GLShaderProgram ] load vertexShader failed");
        return 0;
    }
    const GLuint fragment = loadShader(GL_FRAGMENT_SHADER, fragmentSource);
    if (fragment == 0) VYN_LOGE(OPEN_GL, "[ GLShaderProgram ] load fragmentShader failed");
    // A failed fragment shader does not return here, so that the vertex shader is still deleted
    // below.
    const GLuint program = fragment == 0 ? 0 : glCreateProgram();
    if (program != 0) {
        glAttachShader(program, vertex);
        glAttachShader(program, fragment);
        glLinkProgram(program);
    }
    // They live on as long as the program does.
    glDeleteShader(vertex);
    // GL ignores id 0, so this also holds when the fragment shader failed.
    glDeleteShader(fragment);
    // The first test also keeps the link query away from id 0.
    if (program == 0 || valueOf(program, GL_LINK_STATUS)) return program;

    if (const Text text = programLog(program))
        VYN_LOGE(OPEN_GL, "[ GLShaderProgram ] Could not link program:\n%s\n", text.get());
    glDeleteProgram(program);
    VYN_LOGE(OPEN_GL, "[ GLShaderProgram ] linkStatus wrong");
    return 0;
}

GLuint GLShaderProgram::createProgram(const void* binary, GLenum format, int length) {
    const GLuint program = glCreateProgram();
    if (program == 0) return 0;
    // Loading takes the place of linking, and the link status tells whether the driver accepted
    // the binary. Drivers may refuse one made by another version or GPU, so callers need the
    // sources to fall back on.
    glProgramBinary(program, format, binary, length);
    if (valueOf(program, GL_LINK_STATUS)) return program;
    const Text text = programLog(program);
    VYN_LOGE(OPEN_GL, "[ GLShaderProgram ] Failed to load binary program: %s", text ? text.get() : "");
    glDeleteProgram(program);
    return 0;
}

// The file holds the format first and then the binary, the two values init() needs to load it
// again. With a 4-byte format and a capacity of 1000, it has 1004 bytes.
void GLShaderProgram::saveToBinary(const char* path) const {
    if (mId == 0 || !valueOf(mId, GL_LINK_STATUS)) return;
    const int capacity = valueOf(mId, GL_PROGRAM_BINARY_LENGTH);
    const Text binary = capacity < 1 ? nullptr : newText(capacity);
    if (!binary) return;
    // The whole capacity is written even if GL fills less of it, so the rest must be zeros and not
    // old memory.
    std::fill_n(binary.get(), capacity, 0);
    GLsizei length = 0;
    GLenum format = 0;
    glGetProgramBinary(mId, capacity, &length, &format, binary.get());
    if (length == 0) return;
    const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path, "wb"), fclose);
    if (!file) return;
    // The flush brings out write errors, such as a full disk, while they can still be logged; the
    // result of fclose() is not looked at.
    const bool isWritten = fwrite(&format, sizeof(format), 1, file.get()) == 1 &&
                           fwrite(binary.get(), static_cast<size_t>(capacity), 1, file.get()) == 1 &&
                           fflush(file.get()) == 0;
    if (!isWritten) VYN_LOGE(OPEN_GL, "[ GLShaderProgram ] write %s failed", path);
}

// With id 0 the program that was in use stays in use.
bool GLShaderProgram::beginDraw() const {
    if (mId != 0) glUseProgram(mId);
    return mId != 0;
}

// Blending is state of the whole context and stays set for other programs too.
void GLShaderProgram::enableBlending(bool isEnabled) const { isEnabled ? glEnable(GL_BLEND) : glDisable(GL_BLEND); }

// With an array buffer bound, pointer is an offset into it, as in GLRender; without one it is an
// address in client memory, as in GLRenderRgba2Yuv.
void GLShaderProgram::enableVertexAttribArray(GLuint index, int size, GLenum type, bool isNormalized, int stride,
                                              const void* pointer) const {
    glVertexAttribPointer(index, size, type, isNormalized, stride, pointer);
    glEnableVertexAttribArray(index);
}

// The sampler gets the number of the unit, not the texture id. The unit stays active and the
// texture bound, which is why callers unbind it after drawing.
void GLShaderProgram::setTarget(int location, int unit, GLuint texture, GLenum target) const {
    glActiveTexture(GL_TEXTURE0 + static_cast<GLenum>(unit));
    glBindTexture(target, texture);
    glUniform1i(location, unit);
}

}  // namespace android
