/*
 * Plays the server in tests of network clients. A background thread accepts one connection at a
 * time, does the TLS handshake if there is a certificate, and hands the script an object that
 * reads and writes raw bytes, HTTP heads or WebSocket frames. A script that speaks WebSocket calls
 * upgrade() before it exchanges frames. The next client waits until the script returns.
 */
#pragma once

#include "support/sockets.h"
#include "utils/base64.h"
#include "utils/bytes.h"

#include <csignal>
#include <functional>
#include <openssl/sha.h>
#include <openssl/ssl.h>
#include <thread>

namespace velith::support {

// The server's end of one connection, byte by byte and frame by frame (RFC 6455).
class Line {
  public:
    // The values go over the wire as they are; receive() also gives "nothing" when the connection
    // ends within a frame's head.
    enum Opcode : std::uint8_t { nothing = 0, text = 1, binary = 2, close = 8, ping = 9, pong = 10 };

    using Frame = std::pair<Opcode, std::string>;

    // Owns neither of them; a null ssl means plain TCP.
    Line(int socket, SSL* ssl) : socket_(socket), ssl_(ssl) {}

    // Shorter when the other side has ended.
    std::string read(std::size_t size) {
        std::string bytes(size, '\0');
        std::size_t have = 0;
        // One call may give fewer bytes than asked for, so it goes on until all are there or the
        // other side ends.
        while (have < size) {
            const auto got = ssl_ ? SSL_read(ssl_, &bytes[have], static_cast<int>(size - have))
                                  : ::recv(socket_, &bytes[have], size - have, 0);
            if (got <= 0)
                break;
            have += static_cast<std::size_t>(got);
        }
        return bytes.substr(0, have);
    }

    void write(std::string_view bytes) {
        ssl_ ? SSL_write(ssl_, bytes.data(), static_cast<int>(bytes.size()))
             : ::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    }

    std::string read_head() {
        std::string head;
        // Byte by byte, so that what follows the empty line stays unread for the next call.
        for (std::string byte; !head.ends_with("\r\n\r\n") && !(byte = read(1)).empty();)
            head += byte;
        return head;
    }

    // Answers the opening handshake, and gives what the client sent.
    std::string upgrade() {
        const auto head = read_head();
        const auto key = head.find("Sec-WebSocket-Key: ");
        if (key == head.npos)
            return head;
        // The header's name with its colon and space is 19 characters long, and the key, 16 bytes
        // in Base64, is 24. The client checks the SHA-1 of key and fixed GUID.
        const auto proof = head.substr(key + 19, 24) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
        std::uint8_t digest[SHA_DIGEST_LENGTH];
        SHA1(as_bytes(proof).data(), proof.size(), digest);
        write("HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
              "Sec-WebSocket-Accept: " +
              base64::encode(digest) + "\r\n\r\n");
        return head;
    }

    // Both ways only for frames of less than 126 bytes.
    void send(Opcode opcode, const std::string& payload = "") {
        // 0x80 marks a final frame, and a server doesn't mask: text "hi" goes out as 81 02 and the
        // two letters. From 126 on, the length byte would announce a longer length field.
        write(std::string{static_cast<char>(0x80 | opcode), static_cast<char>(payload.size())} + payload);
    }

    Frame receive() {
        // Two bytes of head and the four of the mask, which a client has to send.
        const auto head = read(6);
        if (head.size() < 6)
            return {nothing, ""};
        auto payload = read(head[1] & 0x7f);
        // The mask repeats every four bytes: payload byte 5 is combined with head[3].
        for (std::size_t i = 0; i < payload.size(); ++i)
            payload[i] ^= head[2 + i % 4];
        return {static_cast<Opcode>(head[0] & 0x0f), payload};
    }

    void wait_for_end() {
        while (!read(1).empty()) {
        }
    }

  private:
    int socket_;
    SSL* ssl_;
};

// A server on the loopback address that plays its script for one connection after the other. With a file that
// holds a key and its certificate it speaks TLS.
class ScriptedPeer {
  public:
    explicit ScriptedPeer(std::function<void(Line&)> script, std::string certificate = "")
        : thread_([this, script, certificate] {
              // SSL_write sends without MSG_NOSIGNAL, so a client that has left would otherwise
              // end the whole process. This holds for all threads.
              std::signal(SIGPIPE, SIG_IGN);
              while (const Descriptor peer{::accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC)}) {
                  // Declared after the peer, so it is freed before the socket closes.
                  const std::unique_ptr<SSL, decltype(&SSL_free)> ssl(secure(certificate, peer.get()),
                                                                      SSL_free);
                  Line line(peer.get(), ssl.get());
                  // After a failed handshake the script is skipped and the next client is served.
                  if (!ssl || SSL_accept(ssl.get()) == 1)
                      script(line);
              }
          }) {}

    // Makes the waiting accept4 fail, which ends the loop; then the thread is joined. A script
    // that is still running holds this up.
    ~ScriptedPeer() { ::shutdown(listener_.get(), SHUT_RDWR); }

    std::string url(const std::string& scheme, const std::string& host = "127.0.0.1") const {
        return scheme + "://" + host + ":" + std::to_string(port_of(listener_.get()));
    }

  private:
    static SSL* secure(const std::string& certificate, int socket) {
        if (certificate.empty())
            return nullptr;
        auto* context = SSL_CTX_new(TLS_server_method());
        SSL_CTX_use_certificate_chain_file(context, certificate.c_str());
        SSL_CTX_use_PrivateKey_file(context, certificate.c_str(), SSL_FILETYPE_PEM);
        auto* ssl = SSL_new(context);
        // The SSL object keeps its own reference to the context.
        SSL_CTX_free(context);
        SSL_set_fd(ssl, socket);
        return ssl;
    }

    // Must stay before the thread, which uses it at once and has to be joined before it closes.
    Descriptor listener_ = listen_on_loopback();
    std::jthread thread_;
};

} // namespace velith::support
