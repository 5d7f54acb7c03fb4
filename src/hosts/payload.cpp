/*
 * Converts a host between its JSON payload and DecryptedSshHost without losing members it doesn't
 * understand. Parsing copies all members to `extra` and takes out each one it accepts; serializing
 * starts from `extra` and writes the known fields over it. So a member that is read here must also
 * leave `extra` and be written again, or it is lost or comes back after it was cleared. The
 * validators at the end drop or refuse unusable ports, jump hosts and forwards.
 */
#include "hosts/payload.h"

#include "utils/entry_icon.h"
#include "utils/json_members.h"
#include "utils/log.h"
#include "utils/text.h"

#include <algorithm>
#include <set>

namespace velith::hosts {

namespace {

// These leave `extra` whatever their values are. Only the first six must be valid for parsing to
// succeed: schemaVersion falls back to the field's default, and passwordLength is neither read nor
// written again.
constexpr std::string_view required_keys[] = {
    "name", "host", "port", "username", "authType", "createdAt", "schemaVersion", "passwordLength",
};

Result<std::string, VaultError> required_text(const json::Value& payload, std::string_view key) {
    if (auto text = json::text_member(payload, key))
        return std::move(*text);
    return Fail(VaultError::MissingField(std::string(key)));
}

std::optional<std::int64_t> integer_member(const json::Value& payload, std::string_view key) {
    const auto* value = payload.find(key);
    return value ? value->integer() : std::nullopt;
}

// Takes an optional member out. One with another type of value stays, as a newer program may have written it.
template <class Text = std::string>
std::optional<Text> take_text(json::Object& members, std::string_view key) {
    const auto* value = members.find(key);
    // Read before the erase, which ends the life of what `value` points to. For example, "notes":
    // "x" is returned and taken out, "notes": null is only taken out, and "notes": 5 gives nothing
    // and stays.
    auto text = json::text_of<Text>(value);
    if (text || (value && value->is_null()))
        members.erase(key);
    return text;
}

std::optional<json::Array> take_array(json::Object& members, std::string_view key) {
    const auto* value = members.find(key);
    // The array is copied, since the erase below destroys the original.
    auto array = value && value->array() ? std::optional(*value->array()) : std::nullopt;
    if (array || (value && value->is_null()))
        members.erase(key);
    return array;
}

// Writes null only where no value that wasn't accepted is kept.
void write_optional(json::Object& payload, std::string_view key, std::optional<json::Value> value) {
    // The lookup itself adds a missing member as null. A value that parsing left in `extra`, such
    // as "notes": 5, is already there and stays unless the field has a value now.
    auto& member = payload[key];
    if (value)
        member = *std::move(value);
}

Result<void, VaultError> read_required(const json::Value& payload, DecryptedSshHost& host) {
    host.name = TRY(required_text(payload, "name"));
    host.host = TRY(required_text(payload, "host"));
    const auto* port = payload.find("port");
    // A port that is present but invalid, such as 70000, is reported as a missing field too.
    const auto port_number = port ? port_of(*port) : std::nullopt;
    if (!port_number)
        return Fail(VaultError::MissingField("port"));
    host.port = *port_number;
    host.username = TRY(required_text(payload, "username"));
    const auto* auth_type = payload.find("authType");
    // An absent authType is read as null, so it ends as InvalidPayload and not as MissingField.
    const auto known_auth_type = json::read<SshHostAuthType>(auth_type ? *auth_type : json::Value());
    if (!known_auth_type)
        return Fail(VaultError::InvalidPayload("Invalid authType: " + known_auth_type.error()));
    host.authType = *known_auth_type;
    const auto created_at = integer_member(payload, "createdAt");
    if (!created_at)
        return Fail(VaultError::MissingField("createdAt"));
    host.createdAt = *created_at;
    return {};
}

} // namespace

Result<DecryptedSshHost, VaultError> parse_ssh_host_payload(std::string_view text) {
    const auto parsed = json::parse(text);
    if (!parsed)
        return Fail(VaultError::InvalidPayload("Invalid JSON payload: " + parsed.error()));
    const json::Value& payload = *parsed;

    // Whatever is still in `extra` at the end is saved again with the host, so an edit here keeps
    // what a newer program has added.
    DecryptedSshHost host;
    if (const auto* members = payload.object())
        host.extra = *members;
    for (const auto key : required_keys)
        host.extra.erase(key);
    // The condition also assigns the field. An icon that isn't accepted leaves it empty and stays
    // in `extra`, so it is saved again unchanged.
    if (const auto* icon = payload.find("icon"); icon && (host.icon = vault::icon_id(*icon)))
        host.extra.erase("icon");
    if (const auto* os = payload.find("os"); os && (host.os = DetectedOs::from_value(*os)))
        host.extra.erase("os");
    // Only a value that isn't an array stays in `extra`. Once it is one, the elements that
    // normalizing drops are gone from the next save.
    if (const auto* forwards = payload.find("portForwards"); forwards && forwards->array()) {
        host.portForwards = normalize_port_forwards(*forwards->array());
        host.extra.erase("portForwards");
    }

    host.serverFingerprint = take_text(host.extra, "serverFingerprint");
    if (host.serverFingerprint)
        log::debug("[HostManager] parse_ssh_host_payload: Found stored fingerprint: {}",
                   *host.serverFingerprint);
    else
        log::debug("[HostManager] parse_ssh_host_payload: No stored fingerprint (first connection or legacy "
                   "entry)");

    // Reads from `payload`, because these keys have already been erased from `extra`.
    TRY(read_required(payload, host));
    host.password = take_text<SecureString>(host.extra, "password");
    host.sshKeyId = take_text(host.extra, "sshKeyId");
    host.identityId = take_text(host.extra, "identityId");
    host.fido2KeyId = take_text(host.extra, "fido2KeyId");
    host.tags = take_array(host.extra, "tags").transform(json::texts_of);
    host.notes = take_text(host.extra, "notes");
    // Any array is taken out of `extra`, even if no id in it is usable; the member is then left
    // out when the host is saved.
    if (const auto jump_hosts = take_array(host.extra, "jumpHostIds"))
        host.jumpHostIds = normalize_jump_host_ids(*jump_hosts);
    // A version that doesn't fit 32 bits, such as 3000000000, leaves the default instead of being
    // cut to another number.
    if (const auto version = integer_member(payload, "schemaVersion");
        version && std::in_range<std::int32_t>(*version))
        host.schemaVersion = static_cast<std::int32_t>(*version);
    return host;
}

WipedString serialize_ssh_host(const DecryptedSshHost& host) {
    log::debug("[HostManager] serialize_ssh_host: Serializing host: {} (fingerprint: {})", host.name,
               host.serverFingerprint.value_or("None"));
    // Must come first: the fields below overwrite members of the same name, and not the other way
    // round.
    json::Object payload = host.extra;
    payload["name"] = host.name;
    payload["host"] = host.host;
    payload["port"] = host.port;
    payload["username"] = host.username;
    payload["authType"] = json::word_of(host.authType);
    write_optional(payload, "password", host.password.transform(&SecureString::view));
    write_optional(payload, "sshKeyId", host.sshKeyId);
    write_optional(payload, "identityId", host.identityId);
    write_optional(payload, "fido2KeyId", host.fido2KeyId);
    write_optional(payload, "tags", host.tags.transform([](const auto& tags) {
        return json::Array(tags.begin(), tags.end());
    }));
    write_optional(payload, "notes", host.notes);
    write_optional(payload, "serverFingerprint", host.serverFingerprint);
    payload["createdAt"] = host.createdAt;
    payload["schemaVersion"] = host.schemaVersion;
    // Empty lists aren't written at all, unlike the optional fields above, which become null. If
    // `extra` kept a value that wasn't an array, that one remains.
    if (!host.jumpHostIds.empty())
        payload["jumpHostIds"] = json::Array(host.jumpHostIds.begin(), host.jumpHostIds.end());
    if (!host.portForwards.empty())
        payload["portForwards"] = host.portForwards;
    if (host.icon)
        payload["icon"] = *host.icon;
    // The system is written as JSON text and parsed again to get a value that fits into the
    // payload.
    if (host.os)
        payload["os"] = *json::parse(json::to_text(*host.os));
    // Gives the members an order that doesn't depend on how they were read or added.
    payload.sort();
    return json::write_secret(std::move(payload));
}

std::optional<std::uint16_t> port_of(const json::Value& value) {
    // A number that is too large for a port is refused: cut to size, it would lead to another server.
    const auto port = value.whole();
    // Cut to 16 bits, 65558 would become 22, a port that nobody entered.
    return port && std::in_range<std::uint16_t>(*port) ? std::optional(static_cast<std::uint16_t>(*port))
                                                       : std::nullopt;
}

// Keeps the order in which ids first appear: [" a ", "b", "a", ""] becomes ["a", "b"]. Trimming
// comes before the comparison, so ids that differ only in outer spaces count as one.
std::vector<std::string> normalize_jump_host_ids(const json::Array& elements) {
    std::vector<std::string> ids;
    std::set<std::string> kept; // no hash table: ids could be chosen that make it very slow
    for (const auto& text : json::texts_of(elements)) {
        std::string id(text::trim(text));
        // The set gets a copy, so the id can still be moved into the list afterwards.
        if (!id.empty() && kept.insert(id).second)
            ids.push_back(std::move(id));
    }
    return ids;
}

// Keeps the objects as they are and in their order. Their members aren't checked here, so whoever
// uses a forward has to validate them.
json::Array normalize_port_forwards(const json::Array& elements) {
    json::Array forwards;
    std::ranges::copy_if(elements, std::back_inserter(forwards),
                         [](const json::Value& element) { return element.object(); });
    return forwards;
}

} // namespace velith::hosts
