#include "vault/entries/copied_payload.h"

#include "utils/json_members.h"
#include "utils/log.h"

#include <algorithm>
#include <fmt/core.h>

namespace velith::vault {

namespace {

using Texts = std::vector<std::string_view>;

struct CredentialMembers {
    HostCredential credential;
    Texts members;
    Texts auth_types; // that need the credential
};

const CredentialMembers& members_of(HostCredential credential) {
    static const CredentialMembers all[] = {
        {HostCredential::password, {"password", "passwordLength"}, {"password"}},
        {HostCredential::key, {"sshKeyId", "fido2KeyId"}, {"publicKey", "fido2Key"}},
        {HostCredential::identity, {"identityId"}, {"identity"}},
    };
    return *std::ranges::find(all, credential, &CredentialMembers::credential);
}

void map_ids(json::Object& payload, const std::map<std::string, std::string>& mappings) {
    log::debug("[VaultManager] vm_reencrypt_entry: Applying {} ID mapping(s) to payload", mappings.size());
    const auto map_id = [&](json::Value* id, std::string_view what) {
        const auto old = json::text_of(id);
        const auto mapped = old ? mappings.find(*old) : mappings.end();
        if (mapped == mappings.end())
            return;
        log::info("[VaultManager] vm_reencrypt_entry: Updating {} {} -> {}", what, *old, mapped->second);
        *id = mapped->second;
    };
    for (const std::string_view member : {"sshKeyId", "fido2KeyId", "identityId"})
        map_id(payload.find(member), member);
    if (auto* hosts = payload.find("jumpHostIds"); hosts && hosts->array())
        for (auto& host : *hosts->array())
            map_id(&host, "jump host");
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
    const auto auth_type = json::text_of(payload.find("authType"));
    for (const auto credential : credentials) {
        const auto& [_, members, auth_types] = members_of(credential);
        for (const auto member : members)
            payload.erase(member);
        if (auth_type && std::ranges::count(auth_types, *auth_type))
            payload["authType"] = "none";
    }
    log::info("[VaultManager] vm_reencrypt_entry: Host arrives without {} credential kind(s)",
              credentials.size());
}

} // namespace

Result<std::optional<WipedString>, Refusal> adapt_payload(std::string_view text,
                                                          const ReencryptEntryInput& input) {
    const auto& credentials = input.dropHostCredentials.value;
    const bool drops_credentials = !credentials.empty() && input.entryType == "ssh-host";
    const bool maps_ids = input.idMappings && !input.idMappings->empty();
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
        map_ids(*payload, *input.idMappings);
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
