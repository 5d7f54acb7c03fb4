#pragma once

#include "ssh/tunnel/forward_spec.h"

#include <variant>
#include <vector>

// Writes hosts as an OpenSSH client configuration, ssh_config(5). Whatever a record holds, it never becomes a
// line of its own: the file is read by a program that runs commands.
namespace velith::ssh::config_export {

struct KeyRef {
    std::string id; // of the vault's entry
    std::string label;
};

struct JumpsUnavailable {
    std::string reason;
};

// The ids of the host's own jump hosts, none for a direct connection.
using Jumps = std::variant<std::vector<std::string>, JumpsUnavailable>;

struct ExportHost {
    std::string id;
    std::string name;
    std::string address;
    std::uint16_t port = 22;
    std::optional<std::string> user;
    std::optional<KeyRef> key;
    Jumps jumps;
    std::vector<std::string> notes;
    std::vector<std::string> tags;
    std::vector<tunnel::ForwardSpec> forwards;
    std::size_t forwards_left_out = 0;
    std::vector<std::string> folder;
    std::optional<std::string> server_fingerprint;
    bool is_outside = false; // it wasn't chosen, but another host jumps through it
};

struct ExportDocument {
    std::string version;
    std::string date;
    std::string workspace_name;
    std::vector<ExportHost> hosts;
};

struct Rendered {
    struct LeftOut {
        const ExportHost* host;
        std::string_view reason;
    };

    std::string text;
    std::vector<const ExportHost*> written; // these point into the document
    std::vector<LeftOut> left_out;
};

Rendered render(const ExportDocument& document);

} // namespace velith::ssh::config_export
