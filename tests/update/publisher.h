/*
 * Gives the update tests an installed program and a local release service that signs what it hands
 * out. FileSigner signs program files with the minisign command, which must be installed, while a
 * second key signs manifests. A test fills a table of answers by path, lets the code under test
 * call the server, then looks at the recorded requests. The server handles requests on other
 * threads, so mutex_ guards both the table and the record.
 */
#pragma once

#include "crypto/ed25519.h"
#include "crypto/primitives.h"
#include "support/command.h"
#include "support/http_server.h"
#include "support/temporary_folder.h"
#include "update/installation.h"
#include "update/verified_manifest.h"
#include "utils/base64.h"
#include "utils/files.h"
#include "utils/json.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <map>

namespace velith::update {

// Creates missing parent folders first; value() keeps a failed write from passing unnoticed.
inline void put(const std::filesystem::path& path, std::string_view content) {
    std::filesystem::create_directories(path.parent_path());
    replace_file(path, content).value();
}

// A file that cannot be read yields "(none)", which tells it apart from an empty one.
inline std::string content_of(const std::filesystem::path& path) {
    return read_file(path).value_or("(none)");
}

// Empty for what went well.
inline std::string refusal_of(const auto& result) {
    return result ? "" : result.error();
}

inline std::string digest_of(std::string_view file) {
    return to_hex(crypto::sha256(as_bytes(file)));
}

// A key pair of the real minisign.
class FileSigner {
  public:
    // -W makes a key without a password, so that signing does not stop to ask for one.
    FileSigner() { run("minisign -G -W -s key -p key.pub"); }

    // The setting holds the whole public key file in Base64, comment line included.
    std::string key_setting() const { return base64::encode(as_bytes(content_of(folder_ / "key.pub"))); }

    // Returns the whole signature file in Base64. Every call overwrites the same file in the
    // folder. The comment stands in single quotes on a shell line and so must not contain one.
    std::string sign(std::string_view file, std::string_view comment, std::string_view options = "") const {
        put(folder_ / "file", file);
        run(fmt::format("minisign -S {} -s key -m file -t '{}'", options, comment));
        return base64::encode(as_bytes(content_of(folder_ / "file.minisig")));
    }

  private:
    void run(const std::string& line) const {
        support::output_of("cd " + folder_.path().string() + " && " + line);
    }

    support::TemporaryFolder folder_;
};

// An installed program of version 2.1.0, and the service of its publisher.
class Published : public testing::Test {
  protected:
    Published() {
        put(installation_.program, "old");
        // The rights are set after put(), because replace_file leaves a new file at 0600, which
        // could not be executed.
        std::filesystem::permissions(installation_.program, std::filesystem::perms(0750));
    }

    // Text in headers goes straight before Content-Length, so every line in it has to bring its
    // own \r\n.
    static std::string answer(int status, std::string_view body = "", std::string_view headers = "") {
        return fmt::format("HTTP/1.1 {} X\r\n{}Content-Length: {}\r\n\r\n{}", status, headers, body.size(),
                           body);
    }

    // The path is given without a query, and a later answer for it replaces the earlier one.
    void serve(const std::string& path, std::string answer) {
        const std::lock_guard lock(mutex_);
        answers_[path] = std::move(answer);
    }

    void announce(std::string_view version, std::string_view signature) {
        serve("/api/releases/check",
              answer(200, fmt::format(R"({{"releases":[{{"version":"9.0.0","url":"/no","signature":""}},)"
                                      R"({{"version":"{}","url":"/files/app.bin","signature":"{}"}}]}})",
                                      version, signature)));
    }

    void publish(const std::string& version, std::string_view file) {
        announce(version, signer_.sign(file, "file:app.bin\tversion:" + version));
        serve("/files/app.bin", answer(200, file));
    }

    // The text in more joins the release object behind the version and so begins with a comma. The
    // key id "k" has to match the one in installation_, or the manifest would count as untrusted.
    void keep_manifest(std::string_view version, std::string_view file, std::string_view more = "") {
        const auto message =
            fmt::format(R"({{"release":{{"version":"{}"{}}},"artifacts":[{{"sha256":"{}"}}]}})", version,
                        more, digest_of(file));
        verified_manifest::record(installation_.data, message,
                                  base64::encode(manifest_key_.sign(as_bytes(message))), "k")
            .value();
    }

    std::vector<std::string> requests() {
        const std::lock_guard lock(mutex_);
        return requests_;
    }

    support::TemporaryFolder home_;
    FileSigner signer_;
    // The fixed seed gives the same key in every run.
    crypto::SigningKey manifest_key_{std::array<std::uint8_t, 32>{7}};
    std::mutex mutex_;
    std::map<std::string, std::string> answers_;
    std::vector<std::string> requests_;
    // Stands below the mutex, the table and the record because its handler uses them: members are
    // destroyed in reverse, so the server goes first.
    test::HttpServer server_{[this](const std::string& request, const test::HttpServer::Send& send) {
        const std::lock_guard lock(mutex_);
        requests_.push_back(request);
        const auto start = request.find('/');
        // The path runs from the first slash to the question mark or blank: "GET
        // /api/releases/check?target=linux" looks up "/api/releases/check".
        const auto found = answers_.find(request.substr(start, request.find_first_of("? ", start) - start));
        send(found == answers_.end() ? answer(404) : found->second);
        return false;
    }};
    // Comes last, since it reads the server's address and both keys. The address ends in surplus
    // slashes, yet requests must still arrive as /api/releases/check.
    Installation installation_{
        "2.1.0",           home_ / "bin/velith",  home_ / "data",
        server_.url("//"), signer_.key_setting(), "k:" + base64::encode(manifest_key_.public_key())};
};

} // namespace velith::update
