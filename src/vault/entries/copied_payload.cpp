#include "vault/entries/copied_payload.h"

#include "utils/json_members.h"
#include "utils/log.h"
#include "vault/entries/references.h"

#include <algorithm>
#include <fmt/core.h>

namespace velith::vault {

namespace {

// Ids without a mapping stay, unless only mapped ones may.
void map_ids(json::Object& payload, const std::map<std::string, std::string>& mappings, bool keeps_others) {
    log::debug("[VaultManager] vm_reencrypt_entry: Applying {} ID mapping(s) to payload", mappings.size());
    place_references(payload, [&](const Reference& reference, const json::Value& id) {
        const auto old = json::text_of(&id);
        const auto mapped = old ? mappings.find(*old) : mappings.end();
        if (mapped == mappings.end())
            return keeps_others ? std::optional(id) : std::nullopt;
        log::info("[VaultManager] vm_reencrypt_entry: Updating {} {} -> {}",
                  reference.kind == "host" ? "jump host" : reference.member, *old, mapped->second);
        return std::optional<json::Value>(mapped->second);
    });
}

void set_title(json::Object& payload, const std::string& title) {
    log::info("[VaultManager] vm_reencrypt_entry: Setting the copy's title");
    for (const std::string_view member : {"label", "name"})
        if (auto* old = payload.find(member)) {
            *old = title;
            return;
        }
}

void title_as_copy(json::Object& payload, CopyTitleStyle style) {
    constexpr std::string_view prefix = "Copy of ";
    constexpr std::string_view suffix = " (copy)";
    if (style == CopyTitleStyle::keep)
        return;
    for (const std::string_view member : {"label", "name"}) {
        auto* value = payload.find(member);
        const auto title = json::text_of(value);
        if (!title)
            continue;
        log::info("[VaultManager] vm_reencrypt_entry: Naming the copy's {}", member);
        if (style == CopyTitleStyle::copy_of && !title->starts_with(prefix))
            *value = fmt::format("{}{}", prefix, *title);
        if (style == CopyTitleStyle::copy_suffix && !title->ends_with(suffix))
            *value = fmt::format("{}{}", *title, suffix);
        return;
    }
}

void drop_credentials(json::Object& payload, const std::vector<HostCredential>& credentials) {
    for (const auto credential : credentials) {
        if (credential != HostCredential::password) {
            drop_logins(payload, credential == HostCredential::key ? "ssh-key" : "identity");
            continue;
        }
        payload.erase("password");
        payload.erase("passwordLength");
        if (auto* auth_type = payload.find("authType"); json::text_of(auth_type) == "password")
            *auth_type = "none";
    }
    log::info("[VaultManager] vm_reencrypt_entry: Host arrives without {} credential kind(s)",
              credentials.size());
}

} // namespace

Result<std::optional<WipedString>, Refusal> adapt_payload(std::string_view text,
                                                          const ReencryptEntryInput& input) {
    const auto& credentials = input.dropHostCredentials.value;
    const bool drops_credentials = !credentials.empty() && input.entryType == "ssh-host";
    const bool keeps_others = !input.onlyMappedIds.value;
    const bool maps_ids = input.idMappings && !(input.idMappings->empty() && keeps_others);
    const auto style = input.copyTitleStyle   ? input.copyTitleStyle
                       : input.prefixWithCopy ? std::optional(CopyTitleStyle::copy_of)
                                              : std::nullopt;
    if (!drops_credentials && !maps_ids && !input.newTitle && !style)
        return std::nullopt;

    auto value = json::parse(text);
    auto* payload = value ? value->object() : nullptr;
    if (!payload) {
        const std::string_view reason = value ? "payload is not a JSON object" : "payload is not JSON";
        if (drops_credentials)
            return Fail(fmt::format("Cannot leave credentials out of this host: {}", reason));
        log::warn("[VaultManager] vm_reencrypt_entry: {}", reason);
        return std::nullopt;
    }
    if (maps_ids)
        map_ids(*payload, *input.idMappings, keeps_others);
    if (input.newTitle)
        set_title(*payload, *input.newTitle);
    else if (style)
        title_as_copy(*payload, *style);
    if (drops_credentials)
        drop_credentials(*payload, credentials);
    value->sort();
    return json::write_secret(*value);
}

} // namespace velith::vault
