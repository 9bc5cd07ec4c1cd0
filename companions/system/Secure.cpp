#include "SecureForm.h"

#include <pictral/companion/quillsecure.h>

using namespace secure;

int quillSecureIsEncrypted(const void* data, size_t size) {
    return data && size >= kMagic.size() && !memcmp(data, kMagic.data(), kMagic.size());
}

int quillSecureDecrypt(const void* data, size_t size, void* out, size_t* outSize) {
    if (!quillSecureIsEncrypted(data, size) || !out || !outSize || size < kOverhead || size > INT_MAX) return -1;
    const auto* nonce = static_cast<const unsigned char*>(data) + kMagic.size();
    const unsigned char* text = nonce + kNonceSize;
    const size_t length = size - kOverhead;
    if (*outSize < length) return -1;

    Key key;
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    auto* plain = static_cast<unsigned char*>(out);
    int written = 0, rest = 0;
    const bool good = cipher && readKey(key) &&
                      EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, key.data(), nonce) == 1 &&
                      EVP_DecryptUpdate(cipher.get(), plain, &written, text, static_cast<int>(length)) == 1 &&
                      EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, kTagSize,
                                          const_cast<unsigned char*>(text + length)) == 1 &&
                      EVP_DecryptFinal_ex(cipher.get(), plain + written, &rest) == 1;
    *outSize = good ? written + rest : 0;
    return good ? 0 : -1;
}
