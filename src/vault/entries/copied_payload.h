#pragma once

#include "vault/entries/reencryption.h"

namespace velith::vault {

// The payload as the input wants it for the copy. Nothing when it is to be sealed byte for byte as it was,
// also when it can't be read: only credentials that are to be left out never travel by mistake.
Result<std::optional<WipedString>, Refusal> adapt_payload(std::string_view payload,
                                                          const ReencryptEntryInput& input);

} // namespace velith::vault
