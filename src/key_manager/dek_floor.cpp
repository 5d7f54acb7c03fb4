#include "key_manager/dek_floor.h"

#include "cache/store/metadata.h"
#include "utils/log.h"
#include "utils/number.h"

#include <fmt/format.h>

namespace velith::key_manager::dek_floor {

namespace {

using cache::Database;

std::string row_key(const std::string& user_id) {
    return "dek_floor:" + user_id;
}

std::optional<std::int64_t> parse(std::string_view text) {
    const auto floor = text::read_number_after_plus<std::int64_t>(text);
    if (!floor)
        log::warn("[DekFloor] record unreadable; no floor");
    return floor;
}

Result<std::optional<std::int64_t>, Refusal> read_in(Database& database, const std::string& user_id) {
    const auto value = cache::read_metadata(database, row_key(user_id));
    if (!value)
        return Fail("DEK floor: " + value.error().text);
    return *value ? parse(**value) : std::nullopt;
}

Result<void, Refusal> record_in(Database& database, const std::string& user_id, std::int32_t dek_version) {
    if (TRY(read_in(database, user_id)) >= dek_version)
        return {};
    const auto written = cache::write_metadata(database, row_key(user_id), std::to_string(dek_version));
    if (!written)
        return Fail("DEK floor: " + written.error().text);
    return {};
}

} // namespace

std::optional<std::int64_t> read(cache::DeviceCache& device, const std::string& user_id) {
    const auto floor = cache::in_store(device, read_in, user_id);
    if (!floor) {
        log::warn("[DekFloor] record unreadable; no floor: {}", floor.error());
        return std::nullopt;
    }
    return *floor;
}

void record(cache::DeviceCache& device, const std::string& user_id, std::int32_t dek_version) {
    const auto written = cache::in_store(device, record_in, user_id, dek_version);
    if (!written)
        log::error("[DekFloor] record not written: {}", written.error());
}

Result<void, Refusal> check(std::optional<std::int64_t> floor, std::int32_t offered) {
    if (!floor || *floor <= offered)
        return {};
    log::warn("[DekFloor] offered vault key v{} is older than v{}, refusing", offered, *floor);
    return Fail(
        fmt::format("The server offered vault key v{}, but this device already uses v{}. An older vault key "
                    "is not opened again.",
                    offered, *floor));
}

} // namespace velith::key_manager::dek_floor
