#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace dng {

struct Fraction {
    uint32_t numerator, denominator;
};
struct SignedFraction {
    int32_t numerator, denominator;
};

// The fields of one image or of a group of values, as they stand in a file of this machine's byte order.
class Directory {
public:
    // Replaces a field with the tag. Without values there is none.
    template <class T>
    void set(uint16_t tag, const std::vector<T>& values) {
        if (!values.empty()) set(tag, typeOf(values[0]), values.size(), values.data(), values.size() * sizeof(T));
    }
    void set(uint16_t tag, const std::string& text) { set(tag, 2, text.size() + 1, text.c_str(), text.size() + 1); }
    static constexpr int UNDEFINED = 7;
    void set(uint16_t tag, int type, size_t count, const void* values, size_t bytes);

    bool isEmpty() const { return mFields.empty(); }
    size_t size() const;                           // even
    void write(std::vector<uint8_t>& file) const;  // behind what is there

private:
    struct Field {
        uint16_t type;
        uint32_t count;
        std::vector<uint8_t> bytes;
    };
    static int typeOf(uint8_t) { return 1; }
    static int typeOf(uint16_t) { return 3; }
    static int typeOf(uint32_t) { return 4; }
    static int typeOf(Fraction) { return 5; }
    static int typeOf(SignedFraction) { return 10; }
    static int typeOf(float) { return 11; }
    static int typeOf(double) { return 12; }

    std::map<uint16_t, Field> mFields;
};

}  // namespace dng
