#pragma once

#include "error/app_error.h"
#include "sftp/client/client.h"
#include "sftp/files/file_status.h"
#include "sftp/paths/paths.h"
#include "utils/sha256.h"

namespace velith::sftp {

// A file is replaced by a whole new one that takes its name. Where no other file may take its place, it is
// written itself, once there is room for the new text.
//
// So nobody reads half of a text, and no failure costs the old one. Only if the connection breaks while the
// old file itself is written can that keep a part of each. Requests that don't need each other's answers go
// together: a small file takes no longer than if it were written over the old one.
//
// No other file may take its place where the folder takes none, the disk has no room for one, or that can't
// get the old one's owner or name. Where it couldn't even be removed then, none is made again. An emptied
// file stays too: it is often a log that a program holds open. Agents always write the file itself. Whoever
// may not write another account's file can't replace it either.
//
// The calls, in this order: open(), write(), end(), closed(), finish().
class Target {
  public:
    struct Wish {
        // What an earlier try has left of the new file, to go on behind it. Of size 0, it is emptied.
        struct Part {
            std::string path;
            std::uint64_t size = 0;
        };

        std::string path;
        std::uint64_t size = 0;             // of the new text
        std::string digest = {};            // of it, if its writer knows that already
        ByteView text = {};                 // all of it, if its writer keeps it and won't read the copy back
        std::optional<FileStatus> old = {}; // nothing if the name is free
        bool is_for_old_itself = false;     // no other file is to take its place
        std::optional<Stamp> expected = {}; // of the text that may go with the old file, if not any
        std::optional<std::uint32_t> permissions = {}; // for a new file where there was none
        std::optional<Attributes::Times> times = {};
        std::optional<Part> part = {};
        std::string beside = remote_temp_path(path); // the name of the new file until it is whole
        std::function<void()> on_old_open = [] {};   // the old file itself is going to be written
        std::function<void()> on_progress = [] {};   // while room is made, which can take minutes
        std::stop_token stop = {};
    };

    static Answer<Target> open(SftpClient& sftp, Wish wish);

    // The file that is written now, which may be another one after finish().
    const std::string& path() const { return path_; }

    bool is_old_itself() const { return is_old_itself_; }

    bool lies_beside() const { return path_ != wish_.path; }

    bool is_large() const { return text_.size > longest_sent_at_once; }

    // How much of the text the file has already.
    std::uint64_t kept() const { return wish_.part ? wish_.part->size : 0; }

    // How much of it certainly has arrived.
    std::uint64_t confirmed() const { return file_->confirmed(); }

    // How much of it can have arrived.
    std::uint64_t sent() const { return std::max(kept(), seen_); }

    // Takes the whole text piece by piece, and doesn't send again what the file has already.
    Answer<void> write(ByteView bytes);
    // All was written. Waits for the answers to that, and asks the server to close the file.
    Answer<void> end();
    // Waits until the file is closed. Some servers learn only then that a drive is full. After a time-out it
    // can be called again.
    Answer<void> closed();

    // The text that was written.
    const Stamp& text() const { return text_; }

    // Gives a new file the old one's place. False if it can't have that: then the old file itself is open,
    // and the text must be written once more. The new file stays beside it until that is done.
    Result<bool, AppError> finish();

    // Removes the new file. False if it may still be there.
    bool remove();

    // After a failure, with the new file removed. True if the server had no room for that, but has some in
    // the old file: then this is open, and the text must be written once more. What was refused behind an
    // earlier try's part says nothing about room, since some servers take nothing there.
    bool turn_to_old() { return is_refused_ && kept() == 0 && replaces() && open_old_itself(); }

    // How to tell a failure. If the old file may be half written, this says so, and names the whole new one.
    AppError told(const AppError& failure) const;

  private:
    // A longer text isn't sent before it is known which file gets it.
    static constexpr std::uint64_t longest_sent_at_once = 131'072;

    Target(SftpClient& sftp, Wish wish)
        : sftp_(&sftp), path_(wish.path), wish_(std::move(wish)),
          text_{.size = wish_.size, .digest = wish_.digest} {}

    bool replaces() const { return wish_.old && lies_beside(); }

    Answer<void> open();
    Answer<void> open_new();
    Pending<RemoteFile> begin_open_new();
    Answer<void> open_old_itself();
    Answer<RemoteFile> open_with_room(const Attributes& now);
    Answer<Bytes> read(const std::string& path, std::size_t most) const;
    bool has_only_beginning() const;
    Answer<void> noted(Answer<void> written);
    Answer<void> write_zeros(RemoteFile& file, std::uint64_t from) const;
    void note_owner();
    Answer<bool> open_for_owner();
    Pending<void> begin_permissions(RemoteFile& file) const;

    SftpClient* sftp_;
    std::string path_;
    Wish wish_;
    std::optional<RemoteFile> file_;
    std::uint64_t seen_ = 0; // of the text
    Sha256 digest_;
    Stamp text_;
    std::string whole_;       // the new file, while the old one itself is written
    bool is_refused_ = false; // what was to be written
    bool is_old_itself_ = false;
    bool has_left_zeros_ = false; // behind the old text
    bool has_owner_ = false;      // the new file, and it is certainly the old one's
    std::optional<Attributes::Owner>
        other_owner_; // that it has instead, until it may have the old one's place
    Pending<void> giving_owner_;
    Pending<Attributes> looking_;
    Pending<void> giving_permissions_;
    Pending<void> dating_;
    Pending<Attributes> dated_;
    Pending<void> closing_;
};

} // namespace velith::sftp
