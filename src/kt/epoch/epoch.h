#pragma once

#include "error/described.h"
#include "kt/trust.h"

// A log commits to each epoch in public: it gets a web certificate whose names spell out the epoch's hash,
// and Certificate Transparency publishes that certificate. So it can't show two people two different trees
// without leaving the proof of it where everybody can look.
namespace velith::kt::epoch {

#define VELITH_EPOCH_ERRORS(TEXT, BARE, OWN)                                                                 \
    TEXT(Decode, "the certificate does not decode: {}", "")                                                  \
    TEXT(Chain, "the certificate's chain does not lead to a trusted root: {}", "")                           \
    BARE(Names, "the certificate is not for this epoch's names", "")                                         \
    TEXT(Scts, "only {} SCTs from different operators verify", "")                                           \
    BARE(ChainHash, "the chain hash is not the previous one's with this root", "")                           \
    BARE(NotBefore, "the certificate's notBefore is not within a day of the issuance time", "")

class EpochError : public error::Described {
  public:
    VELITH_ERROR_VARIANTS(EpochError, VELITH_EPOCH_ERRORS)
};

// Times are in seconds since 1970.
struct CommittedEpoch {
    std::uint64_t id = 0;
    std::uint64_t issuance_time = 0;
    crypto::Digest root_hash;
    crypto::Digest previous_chain_hash;
    crypto::Digest chain_hash;
    std::string_view certificate; // PEM: the leaf, its issuer, and any further intermediates
};

Result<void, EpochError> verify_committed_epoch(const Trust& trust, const CommittedEpoch& epoch,
                                                std::string_view domain, std::uint64_t now);

} // namespace velith::kt::epoch
