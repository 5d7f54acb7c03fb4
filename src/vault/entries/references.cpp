#include "vault/entries/references.h"

#include "utils/id.h"
#include "utils/json_members.h"

namespace velith::vault {

namespace {

struct Login : Reference {
    std::string_view auth_type; // of a host that signs in with it
};

constexpr Login logins[] = {
    {{"sshKeyId", "ssh-key"}, "publicKey"},
    {{"fido2KeyId", "ssh-key"}, "fido2Key"},
    {{"identityId", "identity"}, "identity"},
};

void drop(json::Object& record, const Login& login) {
    record.erase(login.member);
    if (auto* auth_type = record.find("authType"); json::text_of(auth_type) == login.auth_type)
        *auth_type = "none";
}

// What is no id names no host, and goes.
json::Array placed_route(const json::Array& route, const NewPlace& new_place) {
    json::Array placed;
    for (const auto& id : route)
        if (auto place = new_place({"jumpHostIds", "host"}, id))
            placed.push_back(std::move(*place));
        else if (id.text())
            placed.emplace_back(id::generate());
    return placed;
}

} // namespace

bool place_references(json::Object& record, const NewPlace& new_place) {
    bool has_changed = false;
    for (const auto& login : logins) {
        auto* id = record.find(login.member);
        if (!id || id->is_null())
            continue;
        const auto place = new_place(login, *id);
        has_changed |= place != *id;
        if (place)
            *id = *place;
        else
            drop(record, login);
    }
    auto* route = record.find("jumpHostIds");
    if (!route || route->is_null())
        return has_changed;
    auto placed = route->array() ? placed_route(*route->array(), new_place) : json::Array();
    has_changed |= !route->array() || placed != *route->array();
    if (placed.empty())
        record.erase("jumpHostIds");
    else
        *route = std::move(placed);
    return has_changed;
}

void drop_logins(json::Object& host, std::string_view kind) {
    for (const auto& login : logins)
        if (login.kind == kind)
            drop(host, login);
}

} // namespace velith::vault
