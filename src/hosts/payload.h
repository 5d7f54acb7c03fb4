#pragma once

#include "error/vault_error.h"
#include "hosts/types.h"
#include "utils/result.h"

// The JSON payload of a host's record. Newer versions and other clients write it too, so an invalid member
// counts as absent, unless it is required.
namespace velith::hosts {

Result<DecryptedSshHost, VaultError> parse_ssh_host_payload(std::string_view payload);
// The text contains the password in clear.
WipedString serialize_ssh_host(const DecryptedSshHost& host);

// These validate values from payloads and from the page alike.
std::optional<std::uint16_t> port_of(const json::Value& value);
std::vector<std::string> normalize_jump_host_ids(const json::Array& elements);
json::Array normalize_port_forwards(const json::Array& elements);

} // namespace velith::hosts
