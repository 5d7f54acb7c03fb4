/*
 * Gives the tests a finished backup sealed under a password, and two small helpers for writing
 * inputs and comparing results. The backup is one JSON text put together from adjacent literals:
 * the base64 of its data runs on from one to the next, and the last literal closes the string and
 * the object. Salt, nonce, cost numbers and data belong together, so changing one of them makes
 * the sample fail to open.
 */
#pragma once

#include <string>

namespace velith::test {

// Made with other libraries, under the password "correct horse".
inline const std::string sample_backup =
    R"({
  "format": "velith-vault-backup",
  "version": 2,
  "mode": "password",
  "kdf": {
    "name": "argon2id",
    "memoryKiB": 8192,
    "iterations": 1,
    "parallelism": 1,
    "salt": "AAECAwQFBgcICQoLDA0ODw=="
  },
  "cipher": {
    "name": "chacha20-poly1305",
    "nonce": "AAAAAAAAAAAAAAAA"
  },
  "data": ")"
    "4tjOGyHxw6CnFi8wG+VDVksUbtywMKOg0ARxFsxDKEoltNSbDVQQwktm9ksSNBxNzMnWo8J3cVcST48lYmwLWlaM+KOcf+MMeJtP"
    "Ag62ofDAoailiBK61ZNh2UPo4Pc7HjvuSLu6H6ugMHufxGj8ijGvx1KwSRrzzpLpiEEnE4jCgjzTcVLH1DiZZnaRg8tsXmKtbCQP"
    "mbw1/aGIgy8zkxrAinSnZkx/bfINNhgIZ5wSGfqJ6plhrPuZn4jr1j46zK2r1m4Jq/8oHPIy9EJMHIpLBWeaNjDT1l2V/tl+ogLD"
    "srAS3tcJfM0HCs7QM165WNaTP4KUb37kYtKwA8I3zkL+y7+sv2J9jB2XWGtIEjoJUmKbb98P3yxy4YidrwNbwz3uauCEVKdn1o8r"
    "h8nhoWYHf3SnF5iQd8aSlWR6/wGSYbhXofI+JZZqHAgx9iDOrPZoCtiaGq7s/FIeb8RFmqqDmAEW6xpTTaGryRqu0hzDi0fmnfIP"
    "OVGvb2fD0eqg9BdqkQO0t3yTszNqxDB3Tg7KwT71xZqcWC32r1W4LYCxO99bHNMGSR38I2OB8czj0p0TSGhg5OD2otzEqyIEqAr4"
    "y5sNIK8bxOScb/xm+MBDdCju6HVbvK1Hpc3FNCvtlmVfsRdOEQ0gO4g4daHNsVNsHDRhOv+J17j0rFgre7LH9QAIxsVsx3N+/X8t"
    "NOPYJux6GUyf1hqIktH4LLOv1V1flDvGTJLBNyPfM9pzhUL1Ab8m4krXRSJpCTA4z0aDVYy1pThj15tZSbK4T5TXfpQ4fGk8hiio"
    "qipKawNrP+b0Xe+Nt4WRdyxqzbZC5+pHwzVSPCRFWrJoPSBqw4tvLSL4QL3YRFIpEvwBkbre+qOOIgBmKdaCcYiQkTwhGtrt399G"
    "/lBm8/zXLvFNrd7VDzr+cUCVOboXc9KDKR+86kDmpnI0oxjzCczSItlP1i5NKwgdm0jAOEPEMhqD6mVEUpzQRJawKdns+R2TJT53"
    "giROPgzDza+85111d3jx8LwcXJao6mg8A5O9JMg6Fv2rvU0mmprGwWd4CVWnmjGBJqjzuTbwCSxH60sVPWRxq0kxUWf1Nud5Aewy"
    "GvVYyZwBcjMw1EbVB2K/azvM2vfiYw=="
    "\"\n}";

// JSON with ' for ".
inline std::string json_text(std::string text) {
    // Turns {'a':'b'} into {"a":"b"}. An apostrophe within a value is turned as well, so such a
    // value can't be written this way.
    std::ranges::replace(text, '\'', '"');
    return text;
}

// The failure's text, or "done".
std::string outcome(const auto& result) {
    return result ? "done" : result.error().user_message();
}

} // namespace velith::test
