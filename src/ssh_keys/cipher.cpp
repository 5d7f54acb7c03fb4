/*
 * Encrypts and decrypts the private part of key files through OpenSSL. The table translates SSH's
 * cipher names and gives the sizes by which callers derive key and IV and check the input. A Run
 * handles one message: it is set up with key and IV, takes the bytes through add, and finish
 * settles the tag. ChaCha20-Poly1305 goes its own way, since its tag is checked separately and
 * before decryption.
 */
#include "ssh_keys/cipher.h"

#include "ssh_keys/openssl.h"

#include <array>
#include <stdexcept>

namespace velith::ssh::keys {

namespace {

using crypto::SecureBytes;

// The numbers are the sizes of key, IV, block and tag in bytes. For chacha20-poly1305 only the
// first 32 of the 64 key bytes are used here, yet all 64 have to be derived, because bcrypt's
// output depends on the length asked for.
constexpr Cipher ciphers[] = {
    {"3des-cbc", "DES-EDE3-CBC", 24, 8, 8},
    {"aes128-cbc", "AES-128-CBC", 16, 16, 16},
    {"aes192-cbc", "AES-192-CBC", 24, 16, 16},
    {"aes256-cbc", "AES-256-CBC", 32, 16, 16},
    {"aes128-ctr", "AES-128-CTR", 16, 16, 16},
    {"aes192-ctr", "AES-192-CTR", 24, 16, 16},
    {"aes256-ctr", "AES-256-CTR", 32, 16, 16},
    {"aes128-gcm@openssh.com", "AES-128-GCM", 16, 12, 16, 16},
    {"aes256-gcm@openssh.com", "AES-256-GCM", 32, 12, 16, 16},
    {"chacha20-poly1305@openssh.com", "ChaCha20", 64, 0, 8, 16},
};

class Run {
  public:
    Run(const char* name, const std::uint8_t* key, const std::uint8_t* iv, bool encrypting)
        : cipher_(EVP_CIPHER_fetch(nullptr, name, nullptr)), context_(EVP_CIPHER_CTX_new()) {
        if (!EVP_CipherInit_ex2(context_.get(), cipher_.get(), key, iv, encrypting, nullptr))
            throw std::runtime_error(std::string("no cipher ") + name);
        // The key format brings its own padding. With OpenSSL's padding on, decryption in CBC mode
        // would hold back the last block, and add's output would lack it.
        EVP_CIPHER_CTX_set_padding(context_.get(), 0);
    }

    // `out` needs room for as many bytes as go in.
    void add(std::uint8_t* out, ByteView bytes) {
        int size = 0;
        EVP_CipherUpdate(context_.get(), out, &size, bytes.data(), static_cast<int>(bytes.size()));
    }

    bool finish(ByteView tag) {
        // In decryption, GCM compares the tag in the final call, so it has to be set before that.
        // With whole blocks and no padding, that call writes no more text.
        if (!tag.empty())
            EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_AEAD_SET_TAG, static_cast<int>(tag.size()),
                                const_cast<std::uint8_t*>(tag.data()));
        std::uint8_t none[EVP_MAX_BLOCK_LENGTH];
        int size = 0;
        return EVP_CipherFinal_ex(context_.get(), none, &size) > 0;
    }

  private:
    std::unique_ptr<EVP_CIPHER, Freed<EVP_CIPHER_free>> cipher_;
    std::unique_ptr<EVP_CIPHER_CTX, Freed<EVP_CIPHER_CTX_free>> context_;
};

// ChaCha20's first block gives the key for the Poly1305 tag. The text is encrypted from the second block on.
bool is_poly1305(ByteView key, ByteView sealed, ByteView tag) {
    const std::array<std::uint8_t, 16> first_block{};
    SecureBytes tag_key(32);
    // Encrypting zeros yields the bare key stream, whose first 32 bytes are the Poly1305 key.
    Run("ChaCha20", key.data(), first_block.data(), true).add(tag_key.data(), SecureBytes(32));
    std::array<std::uint8_t, 16> expected;
    std::size_t size = 0;
    return EVP_Q_mac(nullptr, "POLY1305", nullptr, nullptr, nullptr, tag_key.data(), tag_key.size(),
                     sealed.data(), sealed.size(), expected.data(), expected.size(), &size) &&
           equal_in_constant_time(expected, tag);
}

} // namespace

const Cipher* find_cipher(std::string_view name) {
    for (const auto& cipher : ciphers)
        if (cipher.name == name)
            return &cipher;
    return nullptr;
}

std::optional<SecureBytes> decrypt(const Cipher& cipher, ByteView key_and_iv, ByteView sealed, ByteView tag) {
    // OpenSSL's ChaCha20 takes 16 bytes of IV that begin with a little-endian block counter, so a
    // leading 1 skips block 0.
    constexpr std::array<std::uint8_t, 16> second_block{1};
    const bool is_chacha = cipher.iv_size == 0;
    if (is_chacha && !is_poly1305(key_and_iv.first(32), sealed, tag))
        return std::nullopt;
    // The IV lies right behind the key: for aes256-ctr, bytes 0 to 31 are the key and 32 to 47 the
    // IV.
    Run run(cipher.openssl_name, key_and_iv.data(),
            is_chacha ? second_block.data() : key_and_iv.data() + cipher.key_size, false);
    SecureBytes plain(sealed.size());
    run.add(plain.data(), sealed);
    // Without a tag a wrong key goes unnoticed here and gives garbage, which the caller has to
    // detect.
    if (!run.finish(is_chacha ? ByteView() : tag))
        return std::nullopt;
    return plain;
}

// There is no call to finish: add already gives all the output, provided that `plain` is a whole
// number of blocks.
Bytes encrypt(const Cipher& cipher, ByteView key_and_iv, ByteView plain) {
    Bytes sealed(plain.size());
    Run run(cipher.openssl_name, key_and_iv.data(), key_and_iv.data() + cipher.key_size, true);
    run.add(sealed.data(), plain);
    return sealed;
}

} // namespace velith::ssh::keys
