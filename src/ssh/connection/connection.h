#pragma once

#include "ssh/connection/channel.h"
#include "ssh/connection/connection_error.h"
#include "ssh/connection/connection_loss.h"
#include "ssh/connection/signer.h"
#include "utils/descriptor.h"
#include "utils/result.h"
#include "utils/secret.h"

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

// ssh/connection is the SSH protocol (RFC 4252 to 4254) over one socket, with its channels. It knows nothing
// of vaults, routes or pages: ssh/connect brings those.
namespace velith::ssh {

class ConnectionThread;

// The types of host keys, as server_key() names them.
inline const std::vector<std::string> host_key_types{"ssh-ed25519", "ecdsa-sha2-nistp256",
                                                     "ecdsa-sha2-nistp384", "ecdsa-sha2-nistp521", "ssh-rsa"};

using Deadline = std::optional<std::chrono::steady_clock::time_point>;

struct SignInAnswer {
    enum class Kind {
        signed_in,
        denied,
        partial,
        password_expired, // the server wants a new one first
        asks_more,        // than the password
    };

    Kind kind;
    std::vector<std::string> methods; // that the server still takes, by what it said last
    // Of a sign-in by questions: what the password doesn't answer, or what the server has said beside its
    // question, fit for display.
    std::string said = {};
};

struct Terminal {
    std::string type = "xterm-256color";
    int columns = 80;
    int rows = 24;
    // The language and character set for the server's programs, as in LANG. Empty for the server's own.
    std::string locale;
};

// One SSH connection. A thread of its own owns the protocol library's session; everybody else posts steps to
// it and waits. Usable from any thread; dropping it says goodbye in the background.
class SshConnection {
  public:
    template <class T>
    using Answer = Result<T, ConnectionError>;

    // Over any connected socket. Returns after the key exchange: nothing secret has been sent yet.
    // A server with several keys shows one. It is asked for those of `first_key_types` before all others.
    static Answer<std::shared_ptr<SshConnection>>
    connect(Descriptor socket, const std::string& user, const std::stop_token& stop, Deadline deadline = {},
            const std::vector<std::string>& first_key_types = {});
    ~SshConnection();

    // The server's key: algorithm and Base64.
    const std::string& server_key() const { return server_key_; }

    // Each of these is one attempt and never repeats itself. Cancelling one ends the connection.
    Answer<SignInAnswer> sign_in_with_nothing(const std::stop_token& stop);
    Answer<SignInAnswer> sign_in_with_password(const SecureString& password, const std::stop_token& stop);
    // The password answers the first question, if the server wants the answer hidden. Rounds without a
    // question are answered empty, and any further question ends the attempt. The same one again is a
    // refusal.
    Answer<SignInAnswer> sign_in_by_questions(const SecureString& password, const std::stop_token& stop);
    Answer<SignInAnswer> sign_in_with_key(std::shared_ptr<const SigningKey> key, const std::stop_token& stop);

    // Starts keepalives after the sign-in. Three in a row without an answer end the connection.
    void keep_alive(std::chrono::milliseconds interval);
    // When the server last sent anything. Nothing without keepalives: then silence has no meaning.
    std::optional<std::chrono::steady_clock::time_point> last_heard() const;

    using Opened = Answer<std::unique_ptr<Channel>>;
    // A server that refuses the terminal still gives a shell.
    Opened open_shell(const Terminal& terminal, const std::stop_token& stop, Deadline deadline = {});
    Opened exec(const std::string& command, const std::stop_token& stop, Deadline deadline = {});
    Opened subsystem(const std::string& name, const std::stop_token& stop, Deadline deadline = {});

    struct Route {
        std::string host; // as the server reaches it
        int port;
        std::string origin_host = "127.0.0.1";
        int origin_port = 0;
    };

    // Lets the server connect on to an address, and relays between that and the socket until both sides have
    // ended, or the token is asked to stop. It keeps `use` until the server has ended its side.
    Answer<void> forward(const Route& route, Descriptor socket, const std::stop_token& stop,
                         Deadline deadline = {}, std::shared_ptr<const void> use = {});
    // Gives a socket that leads through the server to an address. Another connection can run through it for
    // as long as this one lives.
    Answer<Descriptor> dial(const Route& route, const std::stop_token& stop, Deadline deadline = {});

    bool is_running() const;
    // False when the token was asked to stop first.
    bool wait_for_end(const std::stop_token& stop) const;
    // Why it ended; nothing while it runs and when this side closed it.
    std::optional<ConnectionLoss> loss() const;
    // Says goodbye; returns after 5 s at the latest, with false when the host hasn't taken it by then.
    bool close(const std::string& text = "");

  private:
    explicit SshConnection(std::shared_ptr<ConnectionThread> thread) : thread_(std::move(thread)) {}

    std::shared_ptr<ConnectionThread> thread_;
    std::string server_key_;
};

} // namespace velith::ssh
