#pragma once

#include "crypto/types.h"
#include "error/refusal.h"
#include "utils/json_text.h"
#include "utils/result.h"

#include <string>
#include <string_view>

// A backup file is one JSON text: a header that says how a password becomes a key (Argon2id, RFC 9106), and
// the document under ChaCha20-Poly1305 (RFC 8439) with the whole header as associated data. It opens with the
// password alone, in both of its modes:
//
//   password   The derived key seals the document.
//   recipient  For backups that are made while nobody is there to type. The derived key seals an X25519
//              private key (RFC 7748) and an authentication secret, once; each file carries that sealed key,
//              and has a key of its own from an ephemeral agreement and the secret. The secret keeps whoever
//              knows only the public key from making a file that opens.
//
// Binary values stay the Base64 texts that stand in the file, since those are what is authenticated.
namespace velith::vault::backup_file {

inline constexpr std::size_t most_file_bytes = 64 * 1024 * 1024;
inline constexpr crypto::Argon2Params standard_cost{262144, 3, 2};
inline constexpr char damaged[] = "This backup is damaged";

struct KdfHeader {
    std::string name;
    std::uint32_t memoryKiB = 0;
    std::uint32_t iterations = 0;
    std::uint32_t parallelism = 0;
    std::string salt;

    bool operator==(const KdfHeader&) const = default;
};
BOOST_DESCRIBE_STRUCT(KdfHeader, (), (name, memoryKiB, iterations, parallelism, salt))

struct CipherHeader {
    std::string name;
    std::string nonce;
};
BOOST_DESCRIBE_STRUCT(CipherHeader, (), (name, nonce))

struct SealedKey {
    std::string nonce;
    std::string data;

    bool operator==(const SealedKey&) const = default;
};
BOOST_DESCRIBE_STRUCT(SealedKey, (), (nonce, data))

struct RecipientHeader {
    std::string publicKey;
    std::string ephemeralPublicKey;
    SealedKey sealedKey; // the private key, then the authentication secret
};
BOOST_DESCRIBE_STRUCT(RecipientHeader, (), (publicKey, ephemeralPublicKey, sealedKey))

struct BackupFile {
    std::string format;
    std::uint32_t version = 0;
    json::Omitted<std::string> mode; // version 1 has none, and knows only passwords
    KdfHeader kdf;
    json::Omitted<RecipientHeader> recipient;
    CipherHeader cipher;
    std::string data;
};
BOOST_DESCRIBE_STRUCT(BackupFile, (), (format, version, mode, kdf, recipient, cipher, data))

// What is kept in place of the password, to seal files later that open with it.
struct Recipient {
    std::string publicKey;
    KdfHeader kdf;
    SealedKey sealedKey;

    bool operator==(const Recipient&) const = default;
};
BOOST_DESCRIBE_STRUCT(Recipient, (), (publicKey, kdf, sealedKey))

// Whether the password is long enough for a new file. To open a file, any password may be tried.
Result<void, Refusal> check_password(const SecureString& password);

// These three derive a key, which takes seconds: call them without any lock held.
Result<std::string, Refusal> seal_with_password(ByteView plaintext, const SecureString& password,
                                                const crypto::Argon2Params& cost);
Result<Recipient, Refusal> new_recipient(const SecureString& password, const crypto::Argon2Params& cost,
                                         crypto::KeyView auth_secret);
Result<crypto::SecureBytes, Refusal> open(std::string_view text, const SecureString& password);

// Whether the text is a whole backup file for that recipient. Whether it was changed shows only with the
// password.
bool is_sealed_to(const Recipient& recipient, std::string_view text);

Result<std::string, Refusal> seal_to_recipient(ByteView plaintext, const Recipient& recipient,
                                               crypto::KeyView auth_secret);

// The steps of the functions above.

// Refuses a file that is too long to be imported again.
Result<std::string, Refusal> encode_file(const BackupFile& file);
KdfHeader new_kdf(const crypto::Argon2Params& cost);
// Refuses Argon2id parameters outside fixed limits: the file that names them may come from a stranger.
Result<crypto::SecureBytes, Refusal> derive(const KdfHeader& kdf, const SecureString& password);
std::string header_aad(const BackupFile& file);
std::string sealed_key_aad(std::string_view public_key, const KdfHeader& kdf);
// Each side gives its own private key and the other's public one; the two texts are the same for both.
Result<crypto::SecureBytes, Refusal>
recipient_file_key(crypto::KeyView private_key, crypto::KeyView other_key, crypto::KeyView auth_secret,
                   std::string_view ephemeral_public_key, std::string_view public_key);
Result<SealedKey, Refusal> seal_key(ByteView secret, crypto::KeyView key, std::string_view aad);
Result<crypto::SecureBytes, Refusal> open_key(const SealedKey& sealed, crypto::KeyView key,
                                              std::string_view aad);

} // namespace velith::vault::backup_file
