#pragma once

#include "error/cache_error.h"
#include "utils/bytes.h"
#include "utils/clock.h"
#include "utils/result.h"

#include <boost/describe/class.hpp>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// An offline permit: a server's signed statement that one device may open one account without asking it,
// until a certain time.
namespace velith::cache {

struct OfflinePermitRecord {
    std::int32_t version = 0;
    std::string algorithm;
    std::string userId;
    std::string deviceId;
    std::int64_t expiresAt = 0; // in milliseconds since 1970
    std::int32_t dekVersion = 0;
    std::string sessionId;
    std::int64_t issuedAt = 0;
    std::string signingPublicKey; // in Base64, as is the next
    std::string signature;
};
BOOST_DESCRIBE_STRUCT(OfflinePermitRecord, (),
                      (version, algorithm, userId, deviceId, expiresAt, dekVersion, sessionId, issuedAt,
                       signingPublicKey, signature))

// The bytes that the permit's signature covers.
Bytes build_offline_permit_message(const OfflinePermitRecord& permit);

// The values that the permit must name.
struct PermitUse {
    std::string_view user_id;
    std::string_view device_id;
    std::int64_t expires_at;
    std::int32_t dek_version;
};

// The pinned key is the one of the account's server, in Base64, where it is known. A permit that has run out
// is CacheError::InvalidState, any other fault is Corruption.
Result<void, CacheError> verify_offline_permit(const OfflinePermitRecord& permit, const PermitUse& use,
                                               const std::optional<std::string>& pinned_key,
                                               const Clock& clock = system_time());

} // namespace velith::cache
