#include "ssh/connection/protocol_session.h"

#include "utils/fatal.h"

#include <algorithm>
#include <fcntl.h>
#include <libssh/server.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace velith::ssh {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Always in one order: a server with several keys must show the same one each time, unless another is known.
constexpr char host_keys[] = "ssh-ed25519,ecdsa-sha2-nistp256,ecdsa-sha2-nistp384,ecdsa-sha2-nistp521,"
                             "sk-ssh-ed25519@openssh.com,sk-ecdsa-sha2-nistp256@openssh.com,"
                             "rsa-sha2-512,rsa-sha2-256";

// Spelled out because the library's default list lacks one of these.
constexpr char user_keys[] =
    "ssh-ed25519,ecdsa-sha2-nistp256,ecdsa-sha2-nistp384,ecdsa-sha2-nistp521,"
    "sk-ssh-ed25519@openssh.com,sk-ecdsa-sha2-nistp256@openssh.com,rsa-sha2-512,rsa-sha2-256,"
    "ssh-ed25519-cert-v01@openssh.com,ecdsa-sha2-nistp256-cert-v01@openssh.com,"
    "ecdsa-sha2-nistp384-cert-v01@openssh.com,ecdsa-sha2-nistp521-cert-v01@openssh.com,"
    "sk-ssh-ed25519-cert-v01@openssh.com,sk-ecdsa-sha2-nistp256-cert-v01@openssh.com,"
    "rsa-sha2-512-cert-v01@openssh.com,rsa-sha2-256-cert-v01@openssh.com";

// The first is the fastest.
constexpr char ciphers[] = "aes128-gcm@openssh.com,chacha20-poly1305@openssh.com,aes256-gcm@openssh.com,"
                           "aes256-ctr,aes192-ctr,aes128-ctr";

void set_non_blocking(int socket) {
    fcntl(socket, F_SETFL, fcntl(socket, F_GETFL) | O_NONBLOCK);
}

void wait_for(int socket, short events, Clock::time_point deadline) {
    pollfd wish{socket, events, 0};
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now()).count();
    if (left > 0)
        poll(&wish, 1, static_cast<int>(left));
}

} // namespace

ProtocolSession::ProtocolSession(Descriptor socket, Descriptor library_socket, std::string user)
    : socket_(std::move(socket)), library_socket_(std::move(library_socket)), user_(std::move(user)),
      session_(ssh_new()), event_(ssh_event_new()), flood_guard_(session_) {
    if (!session_ || !event_)
        fatal("an SSH session could not be built");
    set_non_blocking(socket_.get());
    const int yes = 1;
    setsockopt(socket_.get(), IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
    // What waits in the system's send buffer goes out before anything typed later, so little may wait.
    const int most_unsent = 16 * 1024;
    setsockopt(socket_.get(), IPPROTO_TCP, TCP_NOTSENT_LOWAT, &most_unsent, sizeof most_unsent);

    ssh_set_blocking(session_, 0);
    const auto set = [&](ssh_options_e option, const void* value) {
        if (ssh_options_set(session_, option, value) != SSH_OK)
            fatal("an SSH session could not be set up: " + error());
    };
    const bool no = false;
    const std::uint64_t most_bytes = 1 << 30;
    const std::uint32_t most_seconds = 3600;
    const int its_socket = library_socket_.get();
    set(SSH_OPTIONS_FD, &its_socket);
    set(SSH_OPTIONS_HOST, "server"); // a placeholder: the library would take a real name apart
    // Another placeholder: each sign-in names its own user. Without one the library would look up who runs
    // velith, and refuse to connect while the system's user directory (LDAP) can't be reached.
    set(SSH_OPTIONS_USER, "user");
    set(SSH_OPTIONS_SSH_DIR, "/dev/null");
    // Nothing of the user's ~/.ssh may change what happens here.
    set(SSH_OPTIONS_PROCESS_CONFIG, &no);
    set(SSH_OPTIONS_KNOWNHOSTS, "/dev/null");
    set(SSH_OPTIONS_GLOBAL_KNOWNHOSTS, "/dev/null");
    set(SSH_OPTIONS_IDENTITY_AGENT, "/dev/null");
    set(SSH_OPTIONS_HOSTKEYS, host_keys);
    set(SSH_OPTIONS_PUBLICKEY_ACCEPTED_TYPES, user_keys);
    set(SSH_OPTIONS_CIPHERS_C_S, ciphers);
    set(SSH_OPTIONS_CIPHERS_S_C, ciphers);
    set(SSH_OPTIONS_REKEY_DATA, &most_bytes);
    set(SSH_OPTIONS_REKEY_TIME, &most_seconds);
    // What the server asks of velith is refused at once. The library would keep each request for as long as
    // the session lasts, and a server could fill the memory with them.
    const auto refuse = [](ssh_session, ssh_message, void*) { return 1; };
    ssh_set_message_callback(session_, refuse, nullptr);
}

ProtocolSession::~ProtocolSession() {
    if (is_connected_)
        ssh_event_remove_session(event_, session_);
    ssh_event_free(event_);
    ssh_free(session_);
}

void ProtocolSession::ask_first_for(const std::vector<std::string>& host_key_types) {
    std::string order;
    for (const auto& type : host_key_types) // an RSA key has a newer name for each hash
        order += (type == "ssh-rsa" ? "rsa-sha2-512,rsa-sha2-256" : type) + ",";
    ssh_options_set(session_, SSH_OPTIONS_HOSTKEYS, (order + host_keys).c_str());
}

int ProtocolSession::connect() {
    library_socket_.release(); // from now on the library closes it
    if (!is_identified())
        look_for_words();
    const int answer = ssh_connect(session_);
    set_non_blocking(socket_.get()); // the library has just made it blocking
    if (answer == SSH_OK) {
        is_connected_ = true;
        ssh_event_add_session(event_, session_);
    }
    return answer;
}

// The library drops such words, so this looks at what it is about to read. Words come in whole lines.
void ProtocolSession::look_for_words() {
    char bytes[200];
    const auto size = recv(socket_.get(), bytes, sizeof bytes, MSG_PEEK | MSG_DONTWAIT);
    const std::string_view said(bytes, std::max<ssize_t>(size, 0));
    if (const auto end = said.rfind('\n'); end != said.npos)
        words_instead_ = said.substr(0, end);
    std::ranges::replace(words_instead_, '\n', ' ');
}

std::string ProtocolSession::server_key() const {
    ssh_key key = nullptr;
    char* text = nullptr;
    std::string line;
    if (ssh_get_server_publickey(session_, &key) == SSH_OK &&
        ssh_pki_export_pubkey_base64(key, &text) == SSH_OK)
        line = std::string(ssh_key_type_to_char(ssh_key_type(key))) + " " + text;
    ssh_string_free_char(text);
    ssh_key_free(key);
    return line;
}

bool ProtocolSession::is_identified() const {
    return ssh_get_serverbanner(session_);
}

bool ProtocolSession::pump() {
    bool has_more = true;
    // Each call reads at most 4 KiB. After 64 calls the connection's other work gets a turn.
    for (int call = 0; call < 64 && has_more; ++call)
        has_more = ssh_event_dopoll(event_, 0) == SSH_OK && is_alive();
    flood_guard_.look();
    // Servers hold a small packet back until the one before is acknowledged. The system delays its
    // acknowledgements unless this option is set again and again.
    if (!has_more) {
        const int yes = 1;
        setsockopt(socket_.get(), IPPROTO_TCP, TCP_QUICKACK, &yes, sizeof yes);
    }
    return !has_more;
}

bool ProtocolSession::is_alive() const {
    // The library gives up on a server that breaks the protocol, but leaves the socket open.
    constexpr int ended = SSH_CLOSED | SSH_CLOSED_ERROR;
    return !is_connected_ || (ssh_is_connected(session_) && !(ssh_get_status(session_) & ended));
}

std::string ProtocolSession::error() const {
    return ssh_get_error(session_);
}

std::string ProtocolSession::take_notice() {
    char* text = ssh_get_issue_banner(session_);
    std::string notice(text ? text : "");
    ssh_string_free_char(text);
    std::ranges::replace(notice, '\n', ' ');
    return std::exchange(last_notice_, notice) == notice ? "" : notice;
}

pollfd ProtocolSession::wish() const {
    const short output = has_pending_output() ? POLLOUT : 0;
    return {socket_.get(), static_cast<short>(POLLIN | output), 0};
}

// Every second call of ssh_send_keepalive() only takes in the answer to the keepalive before. It sends
// nothing and reports no failure, so it is called again.
void ProtocolSession::send_keepalive() {
    const auto sent = sent_packets();
    for (int call = 0; call < 2 && sent_packets() == sent; ++call)
        ssh_send_keepalive(session_);
}

void ProtocolSession::say_goodbye(const std::string& text) {
    if (!is_connected_ || !is_alive())
        return;
    auto deadline = Clock::now() + goodbye_timeout;
    while (pump(), is_alive() && has_pending_output() && Clock::now() < deadline)
        wait_for(socket_.get(), POLLOUT, deadline);
    const int none = -1;
    ssh_options_set(session_, SSH_OPTIONS_FD, &none); // otherwise the library leaves its socket open
    ssh_session_set_disconnect_message(session_, text.c_str());
    ssh_disconnect(session_);
    // Closing while there is something left to read would reset the line and could eat the message.
    shutdown(socket_.get(), SHUT_WR);
    deadline = Clock::now() + 250ms;
    char rest[16 * 1024];
    for (ssize_t got; (got = recv(socket_.get(), rest, sizeof rest, 0)) != 0 && Clock::now() < deadline;)
        if (got < 0) {
            if (errno != EAGAIN && errno != EINTR)
                break;
            wait_for(socket_.get(), POLLIN, deadline);
        }
}

} // namespace velith::ssh
