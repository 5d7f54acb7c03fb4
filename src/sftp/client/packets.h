#pragma once

#include "sftp/client/attributes.h"
#include "sftp/client/sftp_error.h"
#include "sftp/listing_guard/framing.h"

#include <memory>
#include <vector>

// The packets of SFTP version 3 (draft-ietf-secsh-filexfer-02).
namespace velith::sftp {

inline constexpr std::uint32_t protocol_version = 3;

void put_field(Bytes& packet, const Attributes& attributes);
Attributes take_attributes(wire::Reader& reader);

// An answer of the server: its type, and what follows its id.
class Reply {
  public:
    // The bytes aren't initialised: the answer is read into them.
    Reply(PacketType type, std::size_t size)
        : type_(type), size_(size), bytes_(std::make_unique_for_overwrite<std::uint8_t[]>(size)) {}

    PacketType type() const { return type_; }

    std::span<std::uint8_t> body() { return {bytes_.get(), size_}; }

    // Each of these fails with the server's refusal, where the reply is one.
    Answer<wire::Reader> fields_of(PacketType expected) const;
    Answer<void> success() const;
    Answer<std::string> handle() const;
    Answer<Attributes> attributes() const;
    Answer<std::vector<DirEntry>> names() const;
    // Lives as long as the reply.
    Answer<ByteView> data() const;

  private:
    wire::Reader fields() const { return wire::Reader({bytes_.get(), size_}); }

    PacketType type_;
    std::size_t size_;
    std::unique_ptr<std::uint8_t[]> bytes_;
};

SftpError senseless_answer();

} // namespace velith::sftp
