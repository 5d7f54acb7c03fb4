#pragma once

#include <csignal>
#include <cstdio>
#include <stdexcept>
#include <string>

namespace velith::support {

// An SSH server on the loopback address that does what sshd never does. It lets everybody in with the
// password "secret", until its wishes say otherwise:
//   questions=[...]    asks these in rounds, a list of lists of (text, whether the answer is shown)
//   methods="a,b"      takes only these
//   refuse={...}       says no to "shell", "exec" or "subsystem"
//   one_channel=True   says no to a channel while there is another
//   former=[...]       says no to a channel for each of these, which it still counts
//   goodbye="text"     hangs up with these words when it is asked for a command
//   rude="text"        hangs up with these words when it is sent a password
//   expired="text"     answers a password with the wish for a new one, in these words
//   no_forwards=(9, "text")  refuses to connect on, with this code and these words
//   ending=...         runs with the channel of a command
class OddSshServer {
  public:
    explicit OddSshServer(const std::string& wishes = "") {
        const auto command = "exec setpriv --pdeathsig KILL /usr/bin/python3 -W ignore - <<'END'\n" +
                             (wishes + script) + "END\n";
        server_ = ::popen(command.c_str(), "re");
        if (!server_ || std::fscanf(server_, "%d %d", &port_, &process_) != 2)
            throw std::runtime_error("the odd SSH server did not start");
    }

    OddSshServer(const OddSshServer&) = delete;

    ~OddSshServer() {
        ::kill(process_, SIGKILL);
        ::pclose(server_);
    }

    int port() const { return port_; }

  private:
    static constexpr char script[] = R"(
import os, paramiko, socket, threading

wish = globals().get
rounds = wish('questions', [])

class Server(paramiko.ServerInterface):
    def get_allowed_auths(self, user):
        return wish('methods', 'keyboard-interactive,password' if rounds else 'password')

    def check_auth_password(self, user, password):
        if wish('rude'):
            hang_up(self.transport, rude)
        if wish('expired'):
            tell(self.transport, b'\x3c', [], expired)
            threading.Event().wait(5)
        return paramiko.AUTH_SUCCESSFUL if password == 'secret' else paramiko.AUTH_FAILED

    def ask(self):
        if self.round == len(rounds):
            return paramiko.AUTH_SUCCESSFUL if 'secret' in self.answers else paramiko.AUTH_FAILED
        query = paramiko.InteractiveQuery()
        for text, shown in rounds[self.round]:
            query.add_prompt(text, shown)
        self.round += 1
        return query

    def check_auth_interactive(self, user, methods):
        self.round, self.answers = 0, []
        return self.ask()

    def check_auth_interactive_response(self, answers):
        self.answers += answers
        return self.ask()

    def check_channel_request(self, kind, number):
        is_full = wish('one_channel') and self.transport._channels.values() or wish('former') and former.pop()
        return paramiko.OPEN_FAILED_RESOURCE_SHORTAGE if is_full else paramiko.OPEN_SUCCEEDED

    def check_channel_pty_request(self, *terminal):
        return True

    def allows(self, kind, channel):
        if kind in wish('refuse', ()):
            return False
        if wish('goodbye'):
            hang_up(self.transport, goodbye)
        threading.Thread(target=wish('ending', paramiko.Channel.close), args=[channel]).start()
        return True

    def check_channel_shell_request(self, channel):
        return self.allows('shell', channel)

    def check_channel_exec_request(self, channel, command):
        return self.allows('exec', channel)

    def check_channel_subsystem_request(self, channel, name):
        return self.allows('subsystem', channel)

def tell(transport, kind, numbers, text):
    message = paramiko.Message()
    message.add_byte(kind)
    for number in numbers:
        message.add_int(number)
    message.add_string(text)
    message.add_string('en')
    transport._send_message(message)

def hang_up(transport, text):
    tell(transport, paramiko.common.cMSG_DISCONNECT, [11], text)

def refuse_channel(transport, request):
    request.get_text()
    tell(transport, paramiko.common.cMSG_CHANNEL_OPEN_FAILURE, [request.get_int(), no_forwards[0]], no_forwards[1])

def serve(peer):
    server = Server()
    server.transport = transport = paramiko.Transport(peer)
    transport.add_server_key(key)
    if wish('no_forwards'):
        # Some versions of Paramiko call it with the transport as well.
        refuse = lambda *arguments: refuse_channel(transport, arguments[-1])
        transport._handler_table = transport._handler_table | {paramiko.common.MSG_CHANNEL_OPEN: refuse}
    transport.start_server(server=server)

key = paramiko.ECDSAKey.generate()
listener = socket.create_server(('127.0.0.1', 0))
print(listener.getsockname()[1], os.getpid(), flush=True)
while True:
    threading.Thread(target=serve, args=[listener.accept()[0]], daemon=True).start()
)";

    std::FILE* server_;
    int port_ = 0;
    pid_t process_ = 0;
};

} // namespace velith::support
