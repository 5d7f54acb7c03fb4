#include "ssh/connection/connection.h"

#include "error/io_error.h"
#include "ssh/connection/connection_thread.h"
#include "ssh/connection/expired_password.h"
#include "ssh/connection/queue_sink.h"
#include "ssh/connection/relay_sink.h"
#include "utils/log.h"

#include <dlfcn.h>
#include <sys/socket.h>

namespace velith::ssh {

namespace {

using Kind = ConnectionError::Kind;

template <class T>
using Answer = SshConnection::Answer<T>;

std::vector<std::string> accepted_methods(ssh_session session) {
    static constexpr std::pair<unsigned, const char*> names[] = {
        {SSH_AUTH_METHOD_PUBLICKEY, "publickey"},
        {SSH_AUTH_METHOD_PASSWORD, "password"},
        {SSH_AUTH_METHOD_INTERACTIVE, "keyboard-interactive"},
        {SSH_AUTH_METHOD_HOSTBASED, "hostbased"},
        {SSH_AUTH_METHOD_GSSAPI_MIC, "gssapi-with-mic"},
    };
    const auto accepted = static_cast<unsigned>(ssh_userauth_list(session, nullptr));
    std::vector<std::string> methods;
    for (const auto& [method, name] : names)
        if (accepted & method)
            methods.emplace_back(name);
    return methods;
}

// Beside the library's own answers to a sign-in.
constexpr int password_expired = 100;
constexpr int asks_more = 101;

// All that the server says in this round of questions.
std::string words_of(ssh_session session) {
    std::string words = ssh_userauth_kbdint_getinstruction(session);
    for (int i = 0; i < ssh_userauth_kbdint_getnprompts(session); ++i)
        words += ssh_userauth_kbdint_getprompt(session, i, nullptr);
    return words;
}

std::optional<Answer<SignInAnswer>> read_answer(ConnectionThread& thread, int answer) {
    const auto session = thread.session().get();
    // Since its version 0.11 the library takes it for a refusal when the server hangs up.
    if (answer == SSH_AUTH_DENIED && ssh_version(SSH_VERSION_INT(0, 11, 0)) && !thread.session().is_alive())
        return Fail(thread.error());
    if (answer == SSH_AUTH_DENIED || answer == SSH_AUTH_PARTIAL)
        thread.session().take_notice(); // one that everybody gets is no reason why the server hangs up later
    switch (answer) {
    case SSH_AUTH_AGAIN: return std::nullopt;
    case SSH_AUTH_SUCCESS: thread.note_signed_in(); return SignInAnswer{SignInAnswer::Kind::signed_in, {}};
    case SSH_AUTH_PARTIAL: return SignInAnswer{SignInAnswer::Kind::partial, accepted_methods(session)};
    case SSH_AUTH_DENIED: return SignInAnswer{SignInAnswer::Kind::denied, accepted_methods(session)};
    case password_expired: return SignInAnswer{SignInAnswer::Kind::password_expired, {}};
    case asks_more: return SignInAnswer{SignInAnswer::Kind::asks_more, {}};
    default: return Fail(thread.error());
    }
}

// Repeats one of the library's sign-in calls until the server has answered.
template <class Try>
Answer<SignInAnswer> sign_in(ConnectionThread& thread, const std::stop_token& stop, Try attempt) {
    auto answer = thread.call<SignInAnswer>(stop, {}, [&thread, attempt = std::move(attempt)]() mutable {
        auto& session = thread.session();
        return read_answer(thread, attempt(session.get(), session.user()));
    });
    if (!answer && stop.stop_requested()) {
        thread.close(""); // nobody can go on with half a sign-in
        return Fail(ConnectionError::given_up(stop));
    }
    if (!answer && answer.error().kind == Kind::lost)
        thread.wait_for_end(stop); // then loss() tells why
    if (answer && answer->kind == SignInAnswer::Kind::signed_in)
        thread.drop_signer();
    return answer;
}

// The library wants C strings.
SecureString terminated(const SecureString& text) {
    SecureString copy;
    copy.reserve(text.size() + 1);
    copy.append(text.view()).push_back('\0');
    return copy;
}

// Answers the first question with the password, if the server wants the answer hidden.
struct PasswordForQuestions {
    SecureString password;
    std::shared_ptr<std::string> said;
    std::optional<std::string> answered = {};

    int operator()(ssh_session session, const char* user) {
        for (;;) {
            const int answer = ssh_userauth_kbdint(session, user, nullptr);
            if (answer != SSH_AUTH_INFO)
                return answer;
            const auto words = words_of(session);
            // Before it has the password, a server can speak of new ones only in general.
            if (answered && wants_new_password(words))
                return password_expired;
            const int questions = ssh_userauth_kbdint_getnprompts(session);
            if (answered == words && questions > 0)
                return SSH_AUTH_DENIED;
            if (!words.empty())
                *said = words;
            if (questions == 0)
                continue;
            char is_shown = 0;
            ssh_userauth_kbdint_getprompt(session, 0, &is_shown);
            if (questions > 1 || is_shown || answered)
                return asks_more;
            answered = words;
            said->resize(words.rfind('\n') + 1); // the question itself is the last line
            ssh_userauth_kbdint_setanswer(session, 0, password.data());
        }
    }
};

// A question to the server that opens a channel, or that is asked on it.
struct Question {
    std::function<int(ssh_channel)> ask;
    bool may_be_refused = false;
    bool may_be_ignored = false; // then the opening ends with that error
};

// How long a server may take to answer a question that it need not know, and then to close the channel.
constexpr std::chrono::seconds patience{5};

const Question open_session{ssh_channel_open_session};

// Since its version 0.11 the library sends the modes of the terminal that velith was started in, unless it is
// given others. While a shell reads a line there, that one doesn't echo. The function is looked up here,
// since a velith that was built with an older version also runs with newer ones.
int ask_for_terminal(ssh_channel channel, const Terminal& terminal) {
    using WithModes = int(ssh_channel, const char*, int, int, const unsigned char*, std::size_t);
    static const auto with_modes =
        reinterpret_cast<WithModes*>(dlsym(RTLD_DEFAULT, "ssh_channel_request_pty_size_modes"));
    constexpr unsigned char no_modes[]{0};
    const char* type = terminal.type.c_str();
    if (with_modes)
        return with_modes(channel, type, terminal.columns, terminal.rows, no_modes, sizeof no_modes);
    return ssh_channel_request_pty_size(channel, type, terminal.columns, terminal.rows);
}

// Opens a channel and hands it to the thread.
struct Opening {
    ConnectionThread& thread;
    std::unique_ptr<Sink> sink;
    std::vector<Question> questions;
    std::stop_source given_up;
    std::size_t next = 0;
    std::unique_ptr<ChannelPump> pump = nullptr;
    Deadline answer_due = {}; // of a question that may be ignored
    ssh_channel closing = nullptr;
    Deadline closing_due = {};

    std::optional<Answer<void>> operator()() {
        if (closing)
            return wait_until_closed();
        if (!pump)
            pump = std::make_unique<ChannelPump>(thread.session().get(), thread.session().flood_guard(),
                                                 std::move(sink));
        for (; next < questions.size(); ++next) {
            // The first question opens the channel and is asked to its end even when the caller has given up:
            // else the server keeps half a channel.
            if (next > 0 && given_up.stop_requested())
                return Fail(ConnectionError{Kind::cancelled, "Cancelled"}); // nobody waits for this
            const int answer = questions[next].ask(pump->channel());
            if (answer == SSH_AGAIN)
                return questions[next].may_be_ignored ? wait_for_answer() : std::nullopt;
            if (answer != SSH_OK && !questions[next].may_be_refused)
                return Fail(thread.error());
        }
        thread.add(std::move(pump));
        return Answer<void>();
    }

    // The library asks nothing else on a channel that waits for an answer, so the caller needs another one.
    // Some servers allow only one at a time.
    std::optional<Answer<void>> wait_for_answer() {
        const auto now = std::chrono::steady_clock::now();
        answer_due = answer_due.value_or(now + patience);
        if (now < *answer_due)
            return std::nullopt;
        closing = pump->channel();
        pump.reset();
        closing_due = now + patience;
        return wait_until_closed();
    }

    std::optional<Answer<void>> wait_until_closed() const {
        if (thread.session().flood_guard().is_closing(closing) &&
            std::chrono::steady_clock::now() < *closing_due)
            return std::nullopt;
        return Fail(ConnectionError{Kind::ignored, "The server doesn't answer"});
    }
};

Answer<void> open(ConnectionThread& thread, std::unique_ptr<Sink> sink, std::vector<Question> questions,
                  const std::stop_token& stop, Deadline deadline, std::stop_source given_up = {}) {
    auto opened =
        thread.call<void>(stop, deadline, Opening{thread, std::move(sink), std::move(questions), given_up});
    if (!opened) {
        given_up.request_stop();
        thread.waker()->wake();
    }
    return opened;
}

SshConnection::Opened open_channel(ConnectionThread& thread, const std::vector<Question>& questions,
                                   const std::stop_token& stop, Deadline deadline) {
    const auto ask = [&]() -> SshConnection::Opened {
        auto state = std::make_shared<Watched<ChannelState>>(Rank::ssh_connection);
        auto channel = std::make_unique<Channel>(state, [waker = thread.waker()] { waker->wake(); });
        TRY(open(thread, std::make_unique<QueueSink>(state), questions, stop, deadline));
        return channel;
    };
    auto opened = ask();
    // sshd may still count a channel that was closed right before this request, so it is asked once more.
    return !opened && opened.error().is_refused_channel() ? ask() : std::move(opened);
}

Question open_to(const SshConnection::Route& route) {
    return {[route](ssh_channel channel) {
        return ssh_channel_open_forward(channel, route.host.c_str(), route.port, route.origin_host.c_str(),
                                        route.origin_port);
    }};
}

Answer<void> open_relay(ConnectionThread& thread, const SshConnection::Route& route, Descriptor socket,
                        const std::stop_token& stop, Deadline deadline, const std::stop_token& life,
                        std::shared_ptr<const void> use = {}) {
    std::stop_source end;
    auto sink = std::make_unique<RelaySink>(
        std::move(socket), end, life, [waker = thread.waker()] { waker->wake(); }, std::move(use));
    return open(thread, std::move(sink), {open_to(route)}, stop, deadline, end);
}

} // namespace

Answer<std::shared_ptr<SshConnection>>
SshConnection::connect(Descriptor socket, const std::string& user, const std::stop_token& stop,
                       Deadline deadline, const std::vector<std::string>& first_key_types) {
    auto thread = TRY(ConnectionThread::start(std::move(socket), user));
    std::shared_ptr<SshConnection> connection(new SshConnection(thread));
    connection->server_key_ = TRY(thread->call<std::string>(
        stop, deadline,
        [&thread = *thread, types = first_key_types]() mutable -> std::optional<Answer<std::string>> {
            auto& session = thread.session();
            if (!types.empty())
                session.ask_first_for(std::exchange(types, {}));
            const int answer = session.connect();
            if (answer == SSH_AGAIN)
                return std::nullopt;
            if (answer == SSH_OK)
                return session.server_key();
            if (session.is_identified())
                return Fail(ConnectionError{Kind::lost, readable(session.error()), 0, true});
            const auto words = readable(session.words_instead());
            return Fail(ConnectionError{
                Kind::lost, words.empty() ? "The server closed the connection before it identified itself"
                                          : fmt::format("The host hung up: \"{}\"", words)});
        }));
    return connection;
}

SshConnection::~SshConnection() {
    thread_->close("");
}

Answer<SignInAnswer> SshConnection::sign_in_with_nothing(const std::stop_token& stop) {
    return sign_in(*thread_, stop, ssh_userauth_none);
}

Answer<SignInAnswer> SshConnection::sign_in_with_password(const SecureString& password,
                                                          const std::stop_token& stop) {
    auto answer =
        sign_in(*thread_, stop, [password = terminated(password)](ssh_session session, const char* user) {
            return ssh_userauth_password(session, user, password.data());
        });
    // The library doesn't know the message by which a server asks for a new password (RFC 4252, 8).
    if (!answer && answer.error().text == "Packet filter: rejected packet (type 60)")
        return SignInAnswer{SignInAnswer::Kind::password_expired, {}};
    return answer;
}

Answer<SignInAnswer> SshConnection::sign_in_by_questions(const SecureString& password,
                                                         const std::stop_token& stop) {
    const auto said = std::make_shared<std::string>();
    auto answer = sign_in(*thread_, stop, PasswordForQuestions{terminated(password), said});
    if (answer) {
        std::ranges::replace(*said, '\n', ' ');
        answer->said = readable(*said);
    }
    return answer;
}

Answer<SignInAnswer> SshConnection::sign_in_with_key(std::shared_ptr<const SigningKey> key,
                                                     const std::stop_token& stop) {
    const auto signer = TRY(thread_->signer());
    signer->set_key(std::move(key));
    std::stop_callback on_stop(stop, [&] { signer->cancel(); });
    auto answer = sign_in(*thread_, stop, [signer](ssh_session session, const char* user) {
        // The library takes its end of the socket pair once, and keeps it.
        if (const int end = signer->take_library_end(); end >= 0)
            ssh_set_agent_socket(session, end);
        return ssh_userauth_agent(session, user);
    });
    if (auto failure = signer->take_failure())
        return Fail(ConnectionError{Kind::other, std::move(*failure)});
    return answer;
}

void SshConnection::keep_alive(std::chrono::milliseconds interval) {
    thread_->keep_alive(interval);
}

std::optional<std::chrono::steady_clock::time_point> SshConnection::last_heard() const {
    return thread_->last_heard();
}

SshConnection::Opened SshConnection::open_shell(const Terminal& terminal, const std::stop_token& stop,
                                                Deadline deadline) {
    Question ask_terminal{[terminal](ssh_channel channel) { return ask_for_terminal(channel, terminal); },
                          true};
    const Question ask_shell{ssh_channel_request_shell};
    if (!terminal.locale.empty()) {
        const Question tell_locale{[locale = terminal.locale](ssh_channel channel) {
                                       return ssh_channel_request_env(channel, "LANG", locale.c_str());
                                   },
                                   true, true};
        auto opened =
            open_channel(*thread_, {open_session, ask_terminal, tell_locale, ask_shell}, stop, deadline);
        if (opened || opened.error().kind != Kind::ignored)
            return opened;
        // A server that doesn't know environment variables may never answer: the next try sends none.
    }
    return open_channel(*thread_, {open_session, std::move(ask_terminal), ask_shell}, stop, deadline);
}

SshConnection::Opened SshConnection::exec(const std::string& command, const std::stop_token& stop,
                                          Deadline deadline) {
    Question ask_exec{
        [command](ssh_channel channel) { return ssh_channel_request_exec(channel, command.c_str()); }};
    return open_channel(*thread_, {open_session, std::move(ask_exec)}, stop, deadline);
}

SshConnection::Opened SshConnection::subsystem(const std::string& name, const std::stop_token& stop,
                                               Deadline deadline) {
    Question ask_subsystem{
        [name](ssh_channel channel) { return ssh_channel_request_subsystem(channel, name.c_str()); }};
    return open_channel(*thread_, {open_session, std::move(ask_subsystem)}, stop, deadline);
}

Answer<void> SshConnection::forward(const Route& route, Descriptor socket, const std::stop_token& stop,
                                    Deadline deadline, std::shared_ptr<const void> use) {
    return open_relay(*thread_, route, std::move(socket), stop, deadline, stop, std::move(use));
}

Answer<Descriptor> SshConnection::dial(const Route& route, const std::stop_token& stop, Deadline deadline) {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        return Fail(ConnectionError{Kind::other, IoError::last().text});
    Descriptor socket(ends[0]);
    TRY(open_relay(*thread_, route, Descriptor(ends[1]), stop, deadline, {}));
    return socket;
}

bool SshConnection::is_running() const {
    return thread_->is_running();
}

bool SshConnection::wait_for_end(const std::stop_token& stop) const {
    return thread_->wait_for_end(stop);
}

std::optional<ConnectionLoss> SshConnection::loss() const {
    return thread_->loss();
}

bool SshConnection::close(const std::string& text) {
    thread_->close(text);
    const bool is_in_time = thread_->wait_until_released(std::chrono::steady_clock::now() + goodbye_timeout);
    if (!is_in_time)
        log::warn("[SSH] The host did not take the disconnect within {}s; closed on this side",
                  goodbye_timeout.count());
    return is_in_time;
}

} // namespace velith::ssh
