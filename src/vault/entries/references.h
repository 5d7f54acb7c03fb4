#pragma once

#include "utils/json_value.h"

#include <functional>
#include <optional>

// The entries that a record names: a host its key or identity and its jump hosts, an identity its key.
namespace velith::vault {

struct Reference {
    std::string_view member; // of the record
    std::string_view kind;   // of the named entry: "ssh-key", "identity" or "host"
};

// Gives the id that a named entry has in the record's new vault. Nothing if it has no place there.
using NewPlace = std::function<std::optional<json::Value>(const Reference& reference, const json::Value& id)>;

// A record that leaves its team keeps only those references that have a new place: any other login is
// dropped, and any other jump host becomes one that doesn't exist, so that nothing is reached by a shorter
// way. True if that has changed the record.
bool place_references(json::Object& record, const NewPlace& new_place);

// Takes a host's references to keys, or to identities. If it signs in with one of them, it asks from now on.
void drop_logins(json::Object& host, std::string_view kind);

} // namespace velith::vault
