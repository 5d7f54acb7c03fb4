#pragma once

#include <string_view>

namespace velith::shell {

// Every page can call the back end, so windows show the program's own front end and nothing else. A refusal
// is logged, without the path and the query, which may hold a secret.
bool may_navigate(std::string_view label, std::string_view uri);

// Whether the address is that of a file that the page has made itself. Following a link to it saves the file.
bool is_own_blob(std::string_view uri);

} // namespace velith::shell
