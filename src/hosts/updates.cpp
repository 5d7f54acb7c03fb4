#include "hosts/updates.h"

#include "hosts/known_hosts/endpoint.h"
#include "hosts/payload.h"
#include "utils/entry_icon.h"
#include "utils/json_members.h"
#include "utils/log.h"
#include "utils/text.h"

namespace velith::hosts {

namespace {

using Value = json::Value;

// The functions below give whether the new value was accepted.

bool keep_existing(std::string_view problem) {
    log::warn("[HostManager] host_update_and_encrypt: {}, keeping existing", problem);
    return false;
}

template <std::string DecryptedSshHost::* member>
bool set_text(DecryptedSshHost& host, const Value& value) {
    auto text = json::text_of(&value);
    if (text)
        host.*member = std::move(*text);
    return text.has_value();
}

template <std::optional<std::string> DecryptedSshHost::* member>
bool set_id(DecryptedSshHost& host, const Value& value) {
    host.*member = json::text_of(&value);
    return true;
}

bool set_port(DecryptedSshHost& host, const Value& value) {
    const auto port = port_of(value);
    host.port = port.value_or(host.port);
    return port.has_value();
}

bool set_auth_type(DecryptedSshHost& host, const Value& value) {
    const auto name = json::text_of(&value);
    if (!name)
        return false;
    const auto type = json::read<SshHostAuthType>(value);
    if (!type)
        return keep_existing("Unknown auth type '" + *name + "'");
    host.authType = *type;
    return true;
}

bool set_password(DecryptedSshHost& host, const Value& value) {
    const auto* text = value.text();
    if (value.is_null() || (text && text->empty()))
        host.password.reset();
    else if (text)
        host.password = SecureString(text->view());
    return value.is_null() || text;
}

bool set_tags(DecryptedSshHost& host, const Value& value) {
    if (!value.is_null() && !value.array())
        return keep_existing("tags is neither an array nor null");
    auto tags = value.array() ? json::texts_of(*value.array()) : std::vector<std::string>();
    host.tags = tags.empty() ? std::nullopt : std::optional(std::move(tags));
    return true;
}

bool set_notes(DecryptedSshHost& host, const Value& value) {
    auto notes = json::text_of(&value);
    if (!value.is_null() && !notes)
        return keep_existing("notes is neither a string nor null");
    host.notes = notes && !text::trim(*notes).empty() ? std::move(notes) : std::nullopt;
    return true;
}

bool set_jump_host_ids(DecryptedSshHost& host, const Value& value) {
    if (!value.is_null() && !value.array())
        return keep_existing("jumpHostIds is neither an array nor null");
    host.jumpHostIds = value.array() ? normalize_jump_host_ids(*value.array()) : std::vector<std::string>();
    return true;
}

bool set_port_forwards(DecryptedSshHost& host, const Value& value) {
    if (!value.is_null() && !value.array())
        return keep_existing("portForwards is neither an array nor null");
    host.portForwards = value.array() ? normalize_port_forwards(*value.array()) : json::Array();
    return true;
}

bool set_icon(DecryptedSshHost& host, const Value& value) {
    auto icon = vault::icon_id(value);
    if (!icon && !value.is_null() && json::text_of(&value) != "") {
        log::warn("[EntryIcon] An update named an icon that is not an id; kept the stored one");
        return false;
    }
    host.icon = std::move(icon);
    return true;
}

bool set_os(DecryptedSshHost& host, const Value& value) {
    auto os = DetectedOs::from_value(value);
    if (!os && !value.is_null())
        return keep_existing("os is not a detected system");
    host.os = std::move(os);
    return true;
}

struct Update {
    std::string_view key;
    bool (*apply)(DecryptedSshHost&, const Value&);
};

// Members that aren't listed here can't be changed by a page.
constexpr Update known_updates[] = {
    {"name", set_text<&DecryptedSshHost::name>},
    {"host", set_text<&DecryptedSshHost::host>},
    {"username", set_text<&DecryptedSshHost::username>},
    {"port", set_port},
    {"authType", set_auth_type},
    {"password", set_password},
    {"sshKeyId", set_id<&DecryptedSshHost::sshKeyId>},
    {"identityId", set_id<&DecryptedSshHost::identityId>},
    {"fido2KeyId", set_id<&DecryptedSshHost::fido2KeyId>},
    {"tags", set_tags},
    {"notes", set_notes},
    {"jumpHostIds", set_jump_host_ids},
    {"portForwards", set_port_forwards},
    {"icon", set_icon},
    {"os", set_os},
};

} // namespace

void apply_host_updates(DecryptedSshHost& host, const Value& updates) {
    const auto endpoint = [&] { return ssh::known_hosts::endpoint(host.host, host.port); };
    const auto before = endpoint();
    // A value that wasn't accepted when the host was read is kept in `extra`. The new one takes its place for
    // good: the old one could be a password that somebody has removed.
    for (const auto& [key, apply] : known_updates)
        if (const auto* value = updates.find(key); value && apply(host, *value))
            host.extra.erase(key);
    // The fingerprint belongs to the old address: the new server's key would look like a changed one.
    if (endpoint() != before) {
        host.serverFingerprint.reset();
        host.extra.erase("serverFingerprint");
    }
}

} // namespace velith::hosts
