/*
 * Loads and saves the access settings, grants and activity of one account, each kind in its own
 * sealed file. The kind selects both the file's path and the text that is sealed with it, so
 * loading and saving must use the same word. Loading separates a file that couldn't be read, which
 * fails, from one whose content is of no use, which gives defaults.
 */
#include "agents/store/store.h"

#include "utils/log.h"

#include <fmt/format.h>

namespace velith::agents {

namespace {

constexpr std::uint32_t version = 1;

// The shape of what ActivityLog::text writes by hand, so the name "entries" must be the same in
// both.
struct StoredActivity {
    json::Defaulted<std::vector<ActivityEntry>> entries;
};
BOOST_DESCRIBE_STRUCT(StoredActivity, (), (entries))

} // namespace

AgentStore::AgentStore(std::filesystem::path folder, std::string user_id, ByteView agent_access_root,
                       const Clock& clock)
    : folder_(std::move(folder)), user_id_(std::move(user_id)),
      files_(agent_access_root, "velith-agent-access-seal-v1", "contents", version), clock_(clock) {}

template <class Record>
Result<Record, std::string> AgentStore::load(std::string_view kind) const {
    auto loaded = files_.load<Record>(path(kind), aad(kind));
    // The result holds an optional, which is empty when there is no content to give.
    if (loaded)
        return std::move(*loaded).value_or(Record());
    const auto& error = loaded.error();
    if (error.kind == crypto::SealedFileError::Kind::not_read)
        return Fail("velith could not read its agent settings: " + error.text);
    // The defaults returned below may soon be saved to this same path, which would destroy the old
    // grants. The other kinds are left in place and get overwritten.
    if (kind == "grants")
        set_grants_aside(error.text);
    else
        log::warn("[Agents] Ignoring unreadable {} file: {}", kind, error.text);
    return Record();
}

Result<AgentAccess, std::string> AgentStore::load_access() const {
    return load<AgentAccess>("access");
}

Result<AgentGrants, std::string> AgentStore::load_grants() const {
    return load<AgentGrants>("grants");
}

Result<ActivityLog, std::string> AgentStore::load_activity() const {
    // The entries are added one by one again, so the log's limits and merging hold for stored ones
    // too.
    return ActivityLog(TRY(load<StoredActivity>("activity")).entries.value);
}

Result<void, std::string> AgentStore::save_access(const AgentAccess& access) const {
    return files_.save(path("access"), aad("access"), access);
}

Result<void, std::string> AgentStore::save_grants(const AgentGrants& grants) const {
    return files_.save(path("grants"), aad("grants"), grants);
}

Result<void, std::string> AgentStore::save_activity(const ActivityLog& log) const {
    return files_.save(path("activity"), aad("activity"), log.text());
}

void AgentStore::set_grants_aside(std::string_view reason) const {
    log::warn("[Agents] Setting an unreadable grants file aside: {}", reason);
    auto aside = path("grants");
    // Replaces only the last ".bin": "x.grants.bin" becomes
    // "x.grants.unreadable-1700000000000.bin". A clock before 1970 counts as 0, which keeps a
    // minus sign out of the name.
    aside.replace_extension(fmt::format("unreadable-{}.bin", std::max<std::int64_t>(clock_.utc_ms(), 0)));
    std::error_code error;
    std::filesystem::rename(path("grants"), aside, error);
    if (error)
        log::warn("[Agents] Could not set the grants file aside: {}", IoError::from_code(error.value()).text);
}

std::filesystem::path AgentStore::path(std::string_view kind) const {
    const auto stem = crypto::account_file_stem(user_id_);
    return folder_ / (kind == "access" ? stem + ".bin" : fmt::format("{}.{}.bin", stem, kind));
}

std::string AgentStore::aad(std::string_view kind) const {
    // For the grants of user "u1" this is "velith-agent-access|v1|grants|user:u1".
    return fmt::format("velith-agent-access|v{}|{}|user:{}", version, kind, user_id_);
}

} // namespace velith::agents
