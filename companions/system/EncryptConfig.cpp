// encrypt-config PLAIN ENCRYPTED

#include "SecureForm.h"

#include <openssl/rand.h>

#include <fstream>
#include <iostream>
#include <iterator>
#include <string>

using namespace secure;

namespace {

std::string encrypt(const std::string& text) {
    Key key;
    unsigned char nonce[kNonceSize], tag[kTagSize];
    std::string hidden(text.size(), '\0');
    auto* out = reinterpret_cast<unsigned char*>(hidden.data());
    const auto* in = reinterpret_cast<const unsigned char*>(text.data());
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int written = 0, rest = 0;
    if (!cipher || !readKey(key) || RAND_bytes(nonce, kNonceSize) != 1 ||
        EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, key.data(), nonce) != 1 ||
        EVP_EncryptUpdate(cipher.get(), out, &written, in, static_cast<int>(text.size())) != 1 ||
        EVP_EncryptFinal_ex(cipher.get(), out + written, &rest) != 1 ||
        EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, kTagSize, tag) != 1)
        return {};
    return std::string(kMagic) + std::string(nonce, nonce + kNonceSize) + hidden + std::string(tag, tag + kTagSize);
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 3) {
        std::cerr << "usage: encrypt-config PLAIN ENCRYPTED\n";
        return 2;
    }
    std::ifstream in(argv[1], std::ios::binary);
    const std::string text{std::istreambuf_iterator<char>(in), {}};
    const std::string encrypted = in ? encrypt(text) : std::string();
    if (encrypted.empty()) {
        std::cerr << argv[1] << " cannot be " << (in ? "encrypted\n" : "read\n");
        return 1;
    }
    std::ofstream out(argv[2], std::ios::binary);
    out << encrypted << std::flush;
    if (!out) std::cerr << argv[2] << " cannot be written\n";
    return out ? 0 : 1;
}
