#pragma once

#include "crypto/types.h"
#include "ssh_keys/algorithm.h"
#include "utils/bytes.h"
#include "utils/result.h"

#include <memory>
#include <string>
#include <string_view>

// SSH keys and their signatures: RFC 4253 (section 6.6), RFC 5656 for ECDSA, RFC 8332 for RSA with SHA-2, RFC
// 8709 for Ed25519.
namespace velith::ssh::keys {

class PublicKey {
  public:
    // The blob begins with the algorithm's name. Fails unless it is one whole key.
    static Result<PublicKey, std::string> from_blob(ByteView blob, std::string_view comment = {});
    // "ssh-ed25519 AAAA… comment"
    static Result<PublicKey, std::string> from_line(std::string_view line);

    const Bytes& blob() const { return blob_; }

    // "ssh-ed25519"
    std::string_view algorithm() const;
    Kind kind() const;

    const std::string& comment() const { return comment_; }

    std::string line() const;
    // "SHA256:…"
    std::string fingerprint() const;

    // Whatever their comments say.
    bool is_same_key(const PublicKey& other) const { return blob_ == other.blob_; }

  private:
    PublicKey(Bytes blob, std::string comment) : blob_(std::move(blob)), comment_(std::move(comment)) {}

    Bytes blob_;
    std::string comment_;
};

// A private key. Copies share it; it is wiped when the last one goes.
class ParsedKey {
  public:
    // From the algorithm's name and the private fields as an OpenSSH container has them. Fails when they are
    // damaged or the public half isn't that of the private one.
    static Result<ParsedKey, std::string> from_fields(crypto::SecureBytes fields,
                                                      std::string_view comment = {});
    // A key whose private part is still encrypted: only its public half can be read, and it can't sign.
    static ParsedKey still_encrypted(PublicKey public_key);

    bool is_encrypted() const { return key_->fields.empty(); }

    const PublicKey& public_key() const { return key_->public_key; }

    const Bytes& public_blob() const { return key_->public_key.blob(); }

    const std::string& comment() const { return key_->public_key.comment(); }

    Kind kind() const { return key_->public_key.kind(); }

    ByteView fields() const { return key_->fields; }

    // The signature as it goes into a login. RSA keys know "rsa-sha2-512", "rsa-sha2-256" and "ssh-rsa", the
    // others the name of their own algorithm.
    Result<Bytes, std::string> sign(std::string_view signature_algorithm, ByteView message) const;
    // The name for the flags with which an SSH agent is asked: 4 and 2 want SHA-512 and SHA-256 of RSA keys.
    std::string_view signature_algorithm(std::uint32_t agent_flags) const;

  private:
    struct Key {
        PublicKey public_key;
        crypto::SecureBytes fields;
    };

    explicit ParsedKey(Key key) : key_(std::make_shared<const Key>(std::move(key))) {}

    std::shared_ptr<const Key> key_;
};

} // namespace velith::ssh::keys
