#pragma once

#include "vault/entries/reencryption.h"

namespace velith::vault {

// Adapts the payload for the copy as the input asks. Nothing means that the copy gets the payload byte for
// byte as it is. That goes for an unreadable payload too, unless credentials are to be left out: then it is
// refused, so that none are copied by mistake.
Result<std::optional<WipedString>, Refusal> adapt_payload(std::string_view payload,
                                                          const ReencryptEntryInput& input);

} // namespace velith::vault
