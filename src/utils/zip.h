#pragma once

#include "utils/bytes.h"
#include "utils/result.h"
#include "utils/secret.h"

#include <string>
#include <string_view>

namespace velith {

// Writes a small ZIP archive (PKWARE's APPNOTE.TXT) whose files are secret: no copy of them stays behind in
// freed memory, as it would from the usual libraries. The same files always give the same bytes.
class SecretZip {
  public:
    // The name is UTF-8. Adds nothing when it fails.
    Result<void, std::string> add(std::string_view name, ByteView content, std::uint16_t permissions);
    SecretArray<std::uint8_t> finish() &&;

  private:
    SecretArray<std::uint8_t> files_;
    SecretArray<std::uint8_t> directory_;
    std::uint16_t count_ = 0;
};

} // namespace velith
