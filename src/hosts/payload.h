#pragma once

#include "error/vault_error.h"
#include "hosts/types.h"
#include "utils/result.h"

// The text that a host's record seals. Newer programs, and other kinds of them, write it as well: what
// doesn't fit counts as absent, unless a host is nothing without it.
namespace velith::hosts {

Result<DecryptedSshHost, VaultError> parse_ssh_host_payload(std::string_view payload);
// With the password in clear.
WipedString serialize_ssh_host(const DecryptedSshHost& host);

// The rules for values from payloads and from pages alike.
std::optional<std::uint16_t> port_of(const json::Value& value);
std::vector<std::string> normalize_jump_host_ids(const json::Array& elements);
json::Array normalize_port_forwards(const json::Array& elements);

} // namespace velith::hosts
