#pragma once

#include "update/installation.h"
#include "utils/http.h"

namespace velith::update {

// A release as the service announces it. Nothing of it is trusted before its file has been verified.
struct Update {
    std::string version;
    Url url;
    std::string signature; // Base64 of a minisign signature file
};

struct UpdaterError {
    std::string text;
    bool is_signature_failure = false;
};

// "{base}/api/releases/{name}"
Result<Url, std::string> release_service_url(std::string_view base, std::string_view name);

// Finds, fetches and installs the program's one file.
class Updater {
  public:
    // The timeout is for each request as a whole.
    explicit Updater(const Installation& installation, std::optional<std::chrono::milliseconds> timeout = {});

    // The release of exactly that version, older ones too; nothing when the service has none. Fills in the
    // endpoint's placeholders, such as "{{target}}".
    Result<std::optional<Update>, std::string> check(const Url& endpoint, std::string_view version) const;
    // Gives only a file that verifies.
    Result<Bytes, UpdaterError> download(const Update& update) const;
    // Fails unless the updater key has signed this file as this version: so an old file can't pass for a new
    // one.
    Result<void, UpdaterError> verify(const Update& update, ByteView file) const;
    // Takes a file that was verified. Whatever happens, the program's path holds the old file or the new one,
    // whole; the process runs on from the old one.
    Result<void, UpdaterError> install(ByteView file) const;

  private:
    // Follows redirects, and leaves the address that answered in `url`.
    Result<http::Response, std::string> get(Url& url, std::string_view accept) const;

    const Installation& installation_;
    http::Client client_;
};

} // namespace velith::update
