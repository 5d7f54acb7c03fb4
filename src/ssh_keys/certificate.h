#pragma once

#include "ssh_keys/key.h"
#include "utils/clock.h"

#include <boost/describe/class.hpp>
#include <filesystem>
#include <map>
#include <optional>
#include <vector>

// OpenSSH certificates (PROTOCOL.certkeys): a public key with principals and a validity period, signed by an
// authority that servers trust.
namespace velith::ssh::keys {

struct CertificateMetadata {
    std::string certType; // "user" or "host"
    std::string serial;
    std::string keyId;
    std::vector<std::string> principals;
    std::uint64_t validAfter = 0; // in seconds
    std::uint64_t validBefore = 0;
    std::map<std::string, std::string> criticalOptions;
    std::vector<std::string> extensions;
    std::string signingKeyFingerprint;
    std::string signingKeyAlgorithm;
};
BOOST_DESCRIBE_STRUCT(CertificateMetadata, (),
                      (certType, serial, keyId, principals, validAfter, validBefore, criticalOptions,
                       extensions, signingKeyFingerprint, signingKeyAlgorithm))

struct CertificateValidation {
    bool valid = false;
    bool matchesKey = false;
    CertificateMetadata metadata;
    bool isExpired = false;
    bool isNotYetValid = false;
};
BOOST_DESCRIBE_STRUCT(CertificateValidation, (), (valid, matchesKey, metadata, isExpired, isNotYetValid))

struct CompanionCertificate {
    std::string content;
    CertificateMetadata metadata;
};
BOOST_DESCRIBE_STRUCT(CompanionCertificate, (), (content, metadata))

struct Certificate {
    Bytes blob; // what a login shows in place of the public key
    PublicKey public_key;
    CertificateMetadata metadata;
};

// From its line, as in a file. Who signed it isn't checked: only servers know whom they trust.
Result<Certificate, std::string> read_certificate(std::string_view line);
Result<CertificateMetadata, std::string> parse_certificate(std::string_view line);
Result<CertificateValidation, std::string> validate_certificate(std::string_view certificate,
                                                                std::string_view public_key,
                                                                const Clock& clock = system_time());
bool has_expired(const CertificateMetadata& certificate, const Clock& clock = system_time());
// The one that lies beside a private key's file, if any.
Result<std::optional<CompanionCertificate>, std::string>
find_companion_certificate(const std::string& key_file);

} // namespace velith::ssh::keys
