/*
 * Wraps libsodium and the Argon2 library into the hashes, key derivations, random values and
 * authenticated cipher on which the other key code builds. HMAC-SHA256 carries HKDF, whose extract
 * step feeds its expand step. Derived keys and decrypted text are returned in SecureBytes, digests
 * and ciphertext in plain types. Bad Argon2 parameters and failed decryption come back as errors,
 * while too long an HKDF output throws.
 */
#include "crypto/primitives.h"

#include "utils/random.h"

#include <algorithm>
#include <argon2.h>
#include <fmt/core.h>
#include <sodium.h>
#include <stdexcept>
#include <thread>

namespace velith::crypto {

namespace {

// Picks the fastest code for this processor; libsodium works without it, but slowly.
[[maybe_unused]] const int sodium_ready = sodium_init();

// One HMAC-SHA256 computation: the key goes in at construction, `add` takes the message in pieces,
// and `finish` writes 32 bytes. It is meant to be used as a temporary, which lives to the end of
// the full expression, so the chained calls are valid and the keyed state is wiped straight
// afterwards.
class Hmac {
  public:
    explicit Hmac(ByteView key) {
        static const std::uint8_t none = 0; // the library takes no null pointer, not even for an empty key
        crypto_auth_hmacsha256_init(&state_, key.empty() ? &none : key.data(), key.size());
    }

    Hmac(const Hmac&) = delete;

    ~Hmac() { wipe(&state_, sizeof state_); }

    Hmac& add(ByteView bytes) {
        crypto_auth_hmacsha256_update(&state_, bytes.data(), bytes.size());
        return *this;
    }

    void finish(std::uint8_t* out) { crypto_auth_hmacsha256_final(&state_, out); }

  private:
    crypto_auth_hmacsha256_state state_;
};

// Gives the reason why parameters are unusable, or null if they pass. It must run before the lanes
// are used as a divisor in `argon2_derive`, since it is what rules out zero.
const char* refused(const Argon2Params& params) {
    if (params.memoryKb < 8)
        return "memory cost is too small";
    if (params.parallelism == 0)
        return "not enough threads";
    if (params.parallelism > 0xFFFFFF)
        return "too many threads";
    // Argon2 needs at least 8 KiB for each lane: with 4 lanes, 32 is the lowest memory cost that
    // passes.
    if (params.memoryKb < std::uint64_t{8} * params.parallelism)
        return "memory cost is too small";
    if (params.iterations == 0)
        return "time cost is too small";
    return nullptr;
}

// A wrong key, nonce or bound text can't be told from damaged bytes.
CryptoError not_authentic() {
    return CryptoError::DecryptionFailed("Authentication tag invalid or wrong key");
}

} // namespace

Digest sha256(ByteView message) {
    Digest digest;
    crypto_hash_sha256(digest.data(), message.data(), message.size());
    return digest;
}

Digest hmac_sha256(ByteView key, ByteView message) {
    Digest code;
    Hmac(key).add(message).finish(code.data());
    return code;
}

// An empty salt equals the standard's default one, because HMAC pads a short key with zeros.
SecureBytes hkdf_sha256(ByteView input_key, std::string_view info, std::size_t length) {
    return hkdf_expand(hkdf_extract({}, input_key), info, length);
}

SecureBytes hkdf_extract(ByteView salt, ByteView input_key) {
    SecureBytes key(crypto_auth_hmacsha256_BYTES);
    Hmac(salt).add(input_key).finish(key.data());
    return key;
}

SecureBytes hkdf_expand(ByteView pseudo_random_key, std::string_view info, std::size_t length) {
    constexpr std::size_t block = crypto_auth_hmacsha256_BYTES;
    // The block counter is a single byte that starts at 1, so there can be at most 255 blocks of
    // 32 bytes.
    if (length > 255 * block)
        throw std::logic_error("hkdf expand len within bounds");
    // Rounded up to whole blocks, because `finish` always writes 32 bytes. A length of 42 gives
    // (42 + 31) / 32 = 2 blocks, or 64 bytes, of which the end is cut off after the loop.
    SecureBytes output((length + block - 1) / block * block);
    ByteView previous;
    for (std::size_t at = 0; at < output.size(); at += block) {
        // Each block is the HMAC of the block before it, `info` and the counter; for the first
        // block `previous` is empty.
        const std::uint8_t counter = at / block + 1;
        Hmac(pseudo_random_key).add(previous).add(as_bytes(info)).add({&counter, 1}).finish(&output[at]);
        // This view points into `output`, which therefore must not change its size before the loop
        // ends.
        previous = {&output[at], block};
    }
    output.resize(length);
    return output;
}

Result<SecureBytes, CryptoError> argon2id_derive(ByteView password, const Salt& salt,
                                                 const Argon2Params& params) {
    return argon2_derive(Argon2Form::id, password, salt, params, KeyView::extent);
}

// Checks the parameters, fills the library's context and runs the chosen variant. Limits that
// `refused` doesn't know, such as a salt of fewer than 8 bytes, are found by the library and come
// back as a failed derivation.
Result<SecureBytes, CryptoError> argon2_derive(Argon2Form form, ByteView password, ByteView salt,
                                               const Argon2Params& params, std::size_t length) {
    if (const char* reason = refused(params))
        return Fail(CryptoError::Argon2(fmt::format("Invalid Argon2 parameters: {}", reason)));
    SecureBytes key(length);
    argon2_context context{};
    context.out = key.data();
    context.outlen = key.size();
    // The context wants pointers to mutable bytes, but with the default flags the library doesn't
    // clear the password, so the caller's bytes stay as they are.
    context.pwd = const_cast<std::uint8_t*>(password.data());
    context.pwdlen = password.size();
    context.salt = const_cast<std::uint8_t*>(salt.data());
    context.saltlen = salt.size();
    context.t_cost = params.iterations;
    context.m_cost = params.memoryKb;
    context.lanes = params.parallelism;
    // The derived key depends on the lanes, not on the threads. The library starts four threads for each lane
    // and pass: with short lanes and many passes, which a key file may ask for, that would be millions.
    constexpr std::uint32_t lane_worth_a_thread = 1024; // KiB
    // The standard library may report 0 if it can't tell the number of processors, and Argon2
    // needs at least one thread.
    const auto processors = std::max(std::thread::hardware_concurrency(), 1u);
    const bool has_long_lanes = params.memoryKb / params.parallelism >= lane_worth_a_thread;
    // For example, 65536 KiB in 4 lanes makes 16384 KiB a lane and allows up to 4 threads, while
    // 64 KiB in 8 lanes makes 8 KiB a lane and runs on one.
    context.threads = has_long_lanes ? std::min(params.parallelism, processors) : 1;
    context.version = ARGON2_VERSION_13;
    context.flags = ARGON2_DEFAULT_FLAGS;
    // The cast relies on `Argon2Form` listing d, i and id in the library's order, with the values
    // 0, 1 and 2.
    const auto type = static_cast<argon2_type>(form);
    if (const int status = argon2_ctx(&context, type); status != ARGON2_OK) {
        return Fail(CryptoError::KeyDerivationFailed(fmt::format(
            "{} derivation failed: {}", argon2_type2string(type, 1), argon2_error_message(status))));
    }
    return key;
}

Bytes generate_random_bytes(std::size_t count) {
    Bytes bytes(count);
    random::fill_os_random(bytes);
    return bytes;
}

SecureBytes random_key() {
    SecureBytes key(KeyView::extent);
    random::fill_os_random(key);
    return key;
}

Nonce random_nonce() {
    return random::os_random<std::tuple_size_v<Nonce>>();
}

// The tag is appended to the ciphertext, so 5 bytes become 21. A nonce must never be used twice
// with the same key, and nothing here can notice if it is.
Result<Bytes, CryptoError> chacha20poly1305_encrypt(ByteView plaintext, KeyView key, const Nonce& nonce,
                                                    std::string_view aad) {
    // Beyond this length libsodium would abort the program instead of returning an error.
    if (plaintext.size() > crypto_aead_chacha20poly1305_ietf_MESSAGEBYTES_MAX)
        return Fail(CryptoError::EncryptionFailed("The text is too long for the cipher"));
    Bytes ciphertext(plaintext.size() + crypto_aead_chacha20poly1305_ietf_ABYTES);
    const ByteView bound = as_bytes(aad);
    crypto_aead_chacha20poly1305_ietf_encrypt(ciphertext.data(), nullptr, plaintext.data(), plaintext.size(),
                                              bound.data(), bound.size(), nullptr, nonce.data(), key.data());
    return ciphertext;
}

Result<SecureBytes, CryptoError> chacha20poly1305_decrypt(ByteView ciphertext, KeyView key,
                                                          const Nonce& nonce, std::string_view aad) {
    constexpr std::size_t tag = crypto_aead_chacha20poly1305_ietf_ABYTES;
    // Without this check the subtraction below would wrap around to a huge size. Exactly 16 bytes
    // are allowed and stand for an empty text.
    if (ciphertext.size() < tag)
        return Fail(not_authentic());
    SecureBytes plaintext(ciphertext.size() - tag);
    const ByteView bound = as_bytes(aad);
    // The tag is checked against ciphertext, nonce and `aad` together; on failure the buffer is
    // dropped and no plaintext reaches the caller.
    if (crypto_aead_chacha20poly1305_ietf_decrypt(plaintext.data(), nullptr, nullptr, ciphertext.data(),
                                                  ciphertext.size(), bound.data(), bound.size(), nonce.data(),
                                                  key.data()) != 0)
        return Fail(not_authentic());
    return plaintext;
}

} // namespace velith::crypto
