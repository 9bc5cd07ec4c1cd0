// Images on their way through textures and back.


#include "standin.h"
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pictral/GLEngine.h>
#include <pictral/GLRender.h>
#include <pictral/VynBuffer.h>

#include <GLES2/gl2ext.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

namespace {

// Even, as the halved chroma plane needs, but not divisible by 4, so that a size rounded somewhere
// on the way would show.
constexpr uint32_t kWidth = 322, kHeight = 242;

// The BufferRef takes over the reference that allocate() returns; the counts in the tests below
// rely on it being the only one.
BufferRef newImage(uint32_t format) {
    AHardwareBuffer* buffer = nullptr;
    EXPECT_EQ(VYNMemTrace::HardwareBuff::allocate(kWidth, kHeight, format, &buffer, 0x20003, "test", 1), 0);
    return BufferRef(buffer);
}

// The samples of each plane row by row, in 8 or 10 bits.
template <class F>
void forEachSample(AHardwareBuffer* image, F function) {
    const PlaneLock lock(image, kLockReadWrite);
    const bool isWide = lock.planes.format == 54;
    // Plane 1 holds chroma in pairs: half the rows, but as many samples in a row as plane 0.
    for (const int plane : {0, 1})
        for (uint32_t y = 0; y < kHeight >> plane; ++y)
            for (uint32_t x = 0; x < kWidth; ++x) {
                // The stride counts bytes, so the row is found before the cast to 16-bit samples.
                // Padding after kWidth is never visited.
                uint8_t* const row = lock.planes.planes[plane].data + size_t{y} * lock.planes.planes[plane].rowStride;
                if (isWide)
                    function(reinterpret_cast<uint16_t*>(row)[x], x, y, plane);
                else
                    function(row[x], x, y, plane);
            }
}

// Soft colours that exist in RGB, with an edge, so that a turned or mirrored image shows.
void paint(AHardwareBuffer* image, bool isWide) {
    forEachSample(image, [isWide](auto& sample, uint32_t x, uint32_t y, int plane) {
        // Luma stays within 60 and 219 and chroma within 112 and 143, near the neutral 128, so
        // that the way through RGB clips nothing.
        const uint32_t value = plane ? 112 + (x / 2 + y) % 32 : 60 + (x + 2 * y) % 120 + (y < 20 ? 40 : 0);
        // Ten bits sit at the top of the 16: value 128 at x = 1 gives (512 + 1) << 6. The x % 4
        // fills the two lowest of them, which a path of only 8 bits would lose.
        sample = static_cast<std::remove_reference_t<decltype(sample)>>(isWide ? (value * 4 + x % 4) << 6 : value);
    });
}

std::vector<int> samplesOf(AHardwareBuffer* image) {
    std::vector<int> samples;
    forEachSample(image, [&](auto& sample, uint32_t, uint32_t, int) { samples.push_back(sample); });
    return samples;
}

int largestDifference(const std::vector<int>& a, const std::vector<int>& b) {
    // Different sizes count as 65536, more than two 16-bit samples can differ, so no tolerance
    // lets them pass.
    int largest = a.size() == b.size() ? 0 : 1 << 16;
    for (size_t i = 0; i < std::min(a.size(), b.size()); ++i) largest = std::max(largest, std::abs(a[i] - b[i]));
    return largest;
}

TEST(Gl, ImagesComeBackFromATextureAsTheyWere) {
    struct Case {
        uint32_t format;
        int internalFormat, tolerance;
    };
    // A tolerance of 1 << 6 is one step of a 10-bit sample, as the lowest six bits are unused; for
    // 8 bits one step is 1.
    for (const auto& [format, internalFormat, tolerance] :
         {Case{17, GL_RGBA, 1}, Case{35, GL_RGBA, 1}, Case{54, GL_RGB10_A2, 1 << 6}}) {
        SCOPED_TRACE(format);
        GLEngine engine(nullptr);
        EXPECT_EQ(engine.startup(), -1) << "before init";
        ASSERT_EQ(engine.init(nullptr, kWidth, kHeight, internalFormat), 0);
        ASSERT_EQ(engine.startup(), 0);
        {
            // The inner block ends the textures, programs and buffers while the engine's context
            // still exists; destroy() comes after it.
            const BufferRef from = newImage(format), to = newImage(format);
            paint(from.get(), format == 54);
            GLRender render;
            GLRenderRgba2Yuv back;
            ASSERT_TRUE(render.isUsable() && back.isUsable());
            GLTexture2D colours(kWidth, kHeight, internalFormat, GL_RGBA, engine.getType(), GL_LINEAR, nullptr);
            GLTexture2DOES shown;
            shown.setBuffer(from.get(), GL_TEXTURE_EXTERNAL_OES, kWidth, kHeight, GL_LINEAR);
            shown.setBuffer(from.get(), GL_TEXTURE_EXTERNAL_OES, kWidth, kHeight, GL_LINEAR);
            // One reference is the test's own and one the texture's. Setting the same buffer twice
            // must not add a third.
            EXPECT_EQ(standin::stateOf(from.get()).references, 2) << "one image of the buffer";
            render.copyTexture(&shown, &colours);
            // The same texture object now changes sides: it was the source of the copy and becomes
            // the target of the way back to YUV.
            shown.setBuffer(to.get(), GL_TEXTURE_EXTERNAL_OES, kWidth, kHeight, GL_LINEAR);
            back.process(colours.getID(), shown.getID(), 0, 0, kWidth, kHeight);
            EXPECT_LE(largestDifference(samplesOf(from.get()), samplesOf(to.get())), tolerance);
            // Setting null drops the texture's hold on the buffer, which leaves only the reference
            // of the BufferRef.
            shown.setBuffer(nullptr, GL_TEXTURE_EXTERNAL_OES, kWidth, kHeight, GL_LINEAR);
            EXPECT_EQ(standin::stateOf(to.get()).references, 1);
        }
        EXPECT_EQ(engine.flush(), 0);
        EXPECT_EQ(engine.destroy(), 0);
        EXPECT_EQ(engine.flush(), -1);
    }
    EXPECT_EQ(standin::liveBuffers(), 0u);
}

// An engine that ends leaves the display to the others.
TEST(Gl, EnginesLiveSideBySide) {
    GLEngine stays(nullptr);
    ASSERT_EQ(stays.init(nullptr, 64, 64, GL_RGBA), 0);
    {
        GLEngine goes(nullptr);
        ASSERT_EQ(goes.init(nullptr, 64, 64, GL_RGB10_A2), 0);
        // This makes the second engine's context the current one. When it ends, the first has to
        // start up again before it can compile anything.
        ASSERT_EQ(goes.startup(), 0);
    }
    ASSERT_EQ(stays.startup(), 0);
    GLRender render;
    EXPECT_TRUE(render.isUsable());
}

TEST(Gl, WithoutADisplayNothingStarts) {
    standin::gl(false);
    GLEngine engine(nullptr);
    EXPECT_EQ(engine.init(nullptr, 64, 64, GL_RGBA), -1);
    EXPECT_EQ(engine.startup(), -1);
    standin::gl(true);
    // A failed init() leaves the engine reusable: the same object starts once there is a display.
    EXPECT_EQ(engine.init(nullptr, 64, 64, GL_RGBA), 0);
    EXPECT_EQ(engine.startup(), 0);
}

TEST(Gl, ProgramsThatDontCompileAre0AndSaidSo) {
    GLEngine engine(nullptr);
    ASSERT_EQ(engine.init(nullptr, 64, 64, GL_RGBA), 0);
    ASSERT_EQ(engine.startup(), 0);
    std::string log;
    standin::logTo([&](int, const char*, const char* text) { log += text; });
    GLShaderProgram program;
    // The vertex shader is good and only the fragment shader is broken, so the log has to name the
    // latter.
    EXPECT_EQ(program.init(GLRender::GL3_VERTX_SHADER, "#version 300 es\nvoid main() { nonsense; }"), 0u);
    // The logger refers to the local string, so it must be taken off before the test ends.
    standin::logTo(nullptr);
    EXPECT_FALSE(program.beginDraw());
    EXPECT_THAT(log, testing::AllOf(testing::HasSubstr("Could not compile shader"),
                                    testing::HasSubstr("load fragmentShader failed")));
}

TEST(Gl, ASavedProgramIsLoadedAgain) {
    const standin::Phone phone;
    phone.file("/data/program", "");
    // Before the first context of this process: the driver saves programs only with its cache.
    setenv("MESA_SHADER_CACHE_DISABLE", "false", 1);
    setenv("MESA_SHADER_CACHE_DIR", phone.path("/data").c_str(), 1);
    GLEngine engine(nullptr);
    ASSERT_EQ(engine.init(nullptr, 64, 64, GL_RGBA), 0);
    ASSERT_EQ(engine.startup(), 0);
    GLShaderProgram saved, loaded;
    ASSERT_NE(saved.init(GLRender::GL3_VERTX_SHADER, GLRender::GL3_FRAGMENT_SHADER_2D_TEXTURE), 0u);
    saved.saveToBinary("/data/program");

    std::ifstream file(phone.path("/data/program"), std::ios::binary);
    const std::string bytes(std::istreambuf_iterator<char>(file), {});
    // The file was created empty, so its size shows that something was saved: the format as a
    // GLenum, followed by the program itself.
    ASSERT_GT(bytes.size(), sizeof(GLenum));
    GLenum format;
    std::copy_n(bytes.data(), sizeof(format), reinterpret_cast<char*>(&format));
    // The driver wants the program without its format, so the pointer and the length both skip
    // those first bytes.
    EXPECT_NE(loaded.init(bytes.data() + sizeof(format), format, static_cast<int>(bytes.size() - sizeof(format))), 0u);
    EXPECT_TRUE(loaded.beginDraw());
}

TEST(Gl, TextsOfErrorsAndFrames) {
    EXPECT_STREQ(GLUtils::strError(0x3005), "EGL_BAD_CONFIG");
    // 0x300E is the last of the EGL error codes, so this is the first value past the table; 0 lies
    // before its start.
    EXPECT_STREQ(GLUtils::strError(0x300F), "UNKNOWN");
    EXPECT_STREQ(GLUtils::strError(0), "UNKNOWN");
    // The time comes in nanoseconds and is shown in whole milliseconds, cut and not rounded:
    // 1234.56 becomes 1234.
    EXPECT_EQ(GLUtils::genProcFrameTag(1'234'567'890, 42), " [42] 1234");
}

}  // namespace
