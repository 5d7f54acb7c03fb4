#pragma once

#include "vault/entries/reencryption.h"

namespace velith::vault {

// Adapts the payload for the copy as the input asks. Nothing means that it is sealed byte for byte as it was.
// That holds for an unreadable payload too, unless credentials were to be left out: those are never copied by
// mistake.
Result<std::optional<WipedString>, Refusal> adapt_payload(std::string_view payload,
                                                          const ReencryptEntryInput& input);

} // namespace velith::vault
