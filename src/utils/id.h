#pragma once

#include <optional>
#include <string>

namespace velith::id {

// A random UUID (RFC 9562, version 4) in lower case.
std::string generate();

// The given identifier, an empty one too; a new one where there is none.
std::string or_generate(std::optional<std::string> id);

} // namespace velith::id
