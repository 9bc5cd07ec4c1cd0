/*
 * Holds the name of one linked program and passes drawing calls on to GL. An init gives the object
 * its program, from two shader sources or from a stored binary. After it comes beginDraw, then
 * viewport, attributes, textures and uniforms, and last endDraw, which issues the draw. Viewport
 * and uniform values live in GL and not in the object. A location is asked of this object's
 * program, but glUniform writes to the program in use, so both have to be the same when a value is
 * set.
 */
#pragma once

#include <pictral/Export.h>

#include <GLES3/gl3.h>

#include <string>

namespace android {

// A linked program of the current context; see GLEngine for the thread that may use it. A program that could not be
// made is 0, and the reason is in the log.
class PICTRAL_API GLShaderProgram {
public:
    GLShaderProgram() = default;
    virtual ~GLShaderProgram();
    GLShaderProgram(const GLShaderProgram&) = delete;
    GLShaderProgram& operator=(const GLShaderProgram&) = delete;

    GLuint init(const char* vertexSource, const char* fragmentSource);
    GLuint init(const void* binary, GLenum format, int length);
    // Being static, the create and load calls can't touch mId: no object holds the name they
    // return, and the caller has to keep it.
    static GLuint createProgram(const char* vertexSource, const char* fragmentSource);
    static GLuint createProgram(const void* binary, GLenum format, int length);
    static GLuint loadShader(GLenum type, const char* source);
    // The driver's own form, for the second init: its format in four bytes, then the program.
    void saveToBinary(const char* path) const;

    bool beginDraw() const;  // false without a program
    // The viewport belongs to the context. It outlasts endDraw and holds for other programs, so a
    // pass of another size sets its own.
    void setViewport(int x, int y, int width, int height) const { glViewport(x, y, width, height); }
    void enableBlending(bool isEnabled) const;
    void enableVertexAttribArray(GLuint index, int size, GLenum type, bool isNormalized, int stride,
                                 const void* pointer) const;
    // Acts on the vertex array object that is bound now, so the same one must be bound as when the
    // array was enabled.
    void disableVertexAttribArray(GLuint index) const { glDisableVertexAttribArray(index); }
    void setTarget(int location, int unit, GLuint texture, GLenum target) const;
    // count is in vertices: 4 with GL_TRIANGLE_STRIP give two triangles. Index buffers aren't
    // read.
    void endDraw(GLenum mode, int first, int count) const { glDrawArrays(mode, first, count); }

    // -1 when no active attribute has the name. Check it first: as the unsigned index of the array
    // calls it would become 4294967295.
    int getAttribLocation(const char* name) const { return glGetAttribLocation(mId, name); }
    // -1 also for a uniform that the linker dropped as unused. glUniform ignores that location
    // without an error, so a misspelt name goes unnoticed.
    int getUniformLocation(const char* name) const { return glGetUniformLocation(mId, name); }
    GLuint getID() const { return mId; }

    // uniforms
    void set(const char* name, int a) const { glUniform1i(getUniformLocation(name), a); }
    void set(const char* name, int count, const int* a) const { glUniform1iv(getUniformLocation(name), count, a); }
    // The argument's type picks the GL call, and GL doesn't convert: a float uniform takes 1.0f,
    // and refuses the int 1. A plain 1.0 is a double, fits int and float equally well, and doesn't
    // compile.
    void set(const char* name, float a) const { glUniform1f(getUniformLocation(name), a); }
    void set(const char* name, int count, const float* a) const { glUniform1fv(getUniformLocation(name), count, a); }
    void set(const char* name, int a, int b) const { glUniform2i(getUniformLocation(name), a, b); }
    void set(const char* name, float a, float b) const { glUniform2f(getUniformLocation(name), a, b); }
    void set(const char* name, int a, int b, int c) const { glUniform3i(getUniformLocation(name), a, b, c); }
    void set(const char* name, float a, float b, float c) const { glUniform3f(getUniformLocation(name), a, b, c); }
    void set(const char* name, int a, int b, int c, int d) const { glUniform4i(getUniformLocation(name), a, b, c, d); }
    void set(const char* name, float a, float b, float c, float d) const {
        glUniform4f(getUniformLocation(name), a, b, c, d);
    }
    void setMatrix2(const char* name, int count, bool isTransposed, const float* values) const {
        glUniformMatrix2fv(getUniformLocation(name), count, isTransposed, values);
    }
    // Each matrix is 9 floats without padding, column by column unless isTransposed, so a count of
    // 2 reads 18.
    void setMatrix3(const char* name, int count, bool isTransposed, const float* values) const {
        glUniformMatrix3fv(getUniformLocation(name), count, isTransposed, values);
    }
    void setMatrix4(const char* name, int count, bool isTransposed, const float* values) const {
        glUniformMatrix4fv(getUniformLocation(name), count, isTransposed, values);
    }

private:
    GLuint replace(GLuint program);

    // GL never gives 0 to a program, so it can stand for none.
    GLuint mId = 0;
};

}  // namespace android
using android::GLShaderProgram;
