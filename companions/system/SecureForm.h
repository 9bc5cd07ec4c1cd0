#pragma once

// An encrypted file: "QSEC0001", 12 bytes nonce, the text in AES-256-GCM, 16 bytes tag.

#include <openssl/evp.h>

#include <array>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string_view>

namespace secure {

constexpr std::string_view kMagic = "QSEC0001";
constexpr size_t kNonceSize = 12, kTagSize = 16;
constexpr size_t kOverhead = kMagic.size() + kNonceSize + kTagSize;

using Key = std::array<unsigned char, 32>;
using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

// The published demonstration key, unless QUILL_SECURE_KEY holds another as 64 hexadecimal digits. A setting that is no
// key gives false.
inline bool readKey(Key& key) {
    const char* setting = getenv("QUILL_SECURE_KEY");
    if (!setting) setting = "5069637472616c2064656d6f6e7374726174696f6e206b65792c207075626c69";
    if (strlen(setting) != 2 * key.size() || strspn(setting, "0123456789abcdefABCDEF") != 2 * key.size()) return false;
    for (size_t i = 0; i < key.size(); ++i) {
        const char digits[] = {setting[2 * i], setting[2 * i + 1], 0};
        key[i] = static_cast<unsigned char>(strtoul(digits, nullptr, 16));
    }
    return true;
}

}  // namespace secure
