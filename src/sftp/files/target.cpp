#include "sftp/files/target.h"

#include "sftp/files/check_old.h"
#include "sftp/files/failure.h"
#include "sftp/files/put_in_place.h"
#include "sftp/types/mode_change.h"
#include "utils/bytes.h"

#include <algorithm>
#include <tuple>

namespace velith::sftp {

namespace {

constexpr std::string_view operation = "write_file";
constexpr auto no_room = "The server's disk may be full";

// The server may make the new file in a group that must not read it. So until that is changed, others get
// only what both the group and all others may do.
Attributes at_first(const FileStatus& old) {
    if (!old.permissions)
        return {};
    const auto mode = *old.permissions;
    const auto common = mode & mode >> 3 & S_IRWXO;
    return {.permissions = S_IRUSR | S_IWUSR | (mode & S_IRWXU) | common << 3 | common};
}

// A server can say that it has written all when only the beginning had room. It refuses what would come
// behind that, so the last byte goes by itself.
Answer<void> write_whole(RemoteFile& file, ByteView bytes, const std::stop_token& stop) {
    const auto last = bytes.size() - std::min(bytes.size(), 1uz);
    TRY(file.write_all(bytes.first(last), stop));
    return file.write_all(bytes.subspan(last), stop);
}

} // namespace

Answer<Target> Target::open(SftpClient& sftp, Wish wish) {
    Target target(sftp, std::move(wish));
    const auto opened = target.open();
    // Without the server's status: some callers try again for that, and would take the zeros for old text.
    if (!opened && target.has_left_zeros_)
        return Fail(
            SftpError{SftpError::Kind::status, target.told(IoError::other(opened.error().text)).detail()});
    TRY(opened);
    return target;
}

// Chooses the file that gets the text.
Answer<void> Target::open() {
    const auto& old = wish_.old;
    const auto may_hold = [&](const Stamp& text) { return old && text.may_be_of(old->stamp()); };
    if (wish_.expected && !may_hold(*wish_.expected) && !may_hold(text_))
        TRY(check_old(*sftp_, wish_, text_)); // so that nothing large is sent in vain
    if (old && (wish_.is_for_old_itself || sftp_->keeps_names()))
        return open_old_itself();
    // An emptied file is often a log that a program holds open: if a new file took its place, the disk would
    // stay full, and what the program logs from then on would be lost.
    if (old && old->kind == FileStatus::Kind::regular && wish_.size == 0 && !wish_.part)
        if (const auto opened = open_old_itself(); opened || !opened.error().is_refusal())
            return opened;
    auto opened = open_new();
    if (!opened && opened.error().is_refusal() && kept() > 0) { // some servers don't write on in a file
        wish_.part->size = 0;
        opened = open_new();
    }
    if (!opened && opened.error().is_refusal() && replaces())
        return open_old_itself();
    if (!opened || wish_.size <= longest_sent_at_once)
        return opened;
    note_owner();
    const auto is_old_open = open_for_owner();
    if (!is_old_open)
        remove();
    if (TRY(is_old_open)) // so the new one isn't needed
        (void)sftp_->remove(std::exchange(whole_, {}), wish_.stop);
    return {};
}

Answer<void> Target::open_new() {
    const auto& [old, part, stop] = std::tie(wish_.old, wish_.part, wish_.stop);
    path_ = part ? part->path : old ? wish_.beside : wish_.path;
    auto made = begin_open_new()(stop);
    if (!made && lies_beside() && !made.error().is_refusal()) // a server that is only slow still makes it
        (void)sftp_->remove(path_, stop);
    file_.emplace(TRY(std::move(made)));
    file_->start_at(kept());
    if (replaces() && old->owner) {
        giving_owner_ = file_->begin_set_stat({.owner = old->owner});
        looking_ = file_->begin_stat();
    }
    return {};
}

Pending<RemoteFile> Target::begin_open_new() {
    if (!wish_.part)
        return sftp_->begin_open(path_, OpenMode::create_new,
                                 wish_.old ? at_first(*wish_.old)
                                           : Attributes{.permissions = wish_.permissions});
    if (wish_.part->size > 0)
        return sftp_->begin_open(path_, OpenMode::write);
    return [this](const std::stop_token& stop) {
        return sftp_->open(path_, OpenMode::create_or_truncate, {}, stop);
    };
}

// Where the user may write the old file, but no other one can have its place.
Answer<void> Target::open_old_itself() {
    TRY(check_old(*sftp_, wish_, text_));
    const auto now = TRY(sftp_->lstat(wish_.path, wish_.stop));
    if (!now.is_regular())
        return Fail(SftpError{SftpError::Kind::status, "It is not a regular file", StatusCode::failure});
    auto old = TRY(open_with_room(now));
    if (file_)
        whole_ = path_;
    path_ = wish_.path;
    is_old_itself_ = true;
    seen_ = 0;
    digest_ = Sha256();
    wish_.part.reset();
    file_.emplace(std::move(old));
    return {};
}

// Opens the old file and gives it the new text's length, which a full disk refuses while the old text is
// whole.
Answer<RemoteFile> Target::open_with_room(const Attributes& now) {
    const auto& [path, size, stop] = std::tie(wish_.path, wish_.size, wish_.stop);
    const auto old_size = now.size.value_or(0);
    if (is_refused_ && old_size > longest_sent_at_once)
        return Fail(SftpError{SftpError::Kind::status, "It is too large for that", StatusCode::failure});
    const auto old_text = is_refused_ ? TRY(read(path, longest_sent_at_once)) : Bytes();
    auto old = TRY(sftp_->open(path, OpenMode::write, {}, stop)); // some servers empty the file at this
    wish_.on_old_open();
    if (is_refused_) {
        // Some file systems never write a text where the old one was, and a full disk has no room for it
        // there either. To find that out, the old text is written over itself, which harms nothing.
        TRY(write_whole(old, old_text, stop));
        TRY(old.set_stat({.times = now.times}, stop));
        old.start_at(0);
    }
    // An empty file has nothing to lose, and what the system makes up in /proc takes no zeros.
    if (old_size == 0 || old_size == size)
        return old;
    if (old_size < size) {
        const auto grown = noted(write_zeros(old, old_size));
        if (!grown && grown.error().is_refusal()) {
            (void)old.begin_set_stat({.size = old_size, .times = now.times})(stop);
            (void)old.begin_close()(stop); // some servers tell the size only of a closed file
            const auto left = sftp_->lstat(path, stop);
            has_left_zeros_ = !left || left->size != old_size; // some don't cut files
            return Fail(grown.error());
        }
        old.start_at(0);
        return old;
    }
    const auto cut = old.set_stat({.size = size}, stop);
    const auto after = cut ? old.stat(stop) : Answer<Attributes>(Fail(cut.error()));
    if (after ? after->size == size : !after.error().is_refusal())
        return old;
    // Some servers don't cut an open file, or only say that they did.
    return sftp_->open(path, OpenMode::create_or_truncate, {}, stop);
}

Answer<Bytes> Target::read(const std::string& path, std::size_t most) const {
    auto file = TRY(sftp_->open(path, OpenMode::read, {}, wish_.stop));
    Bytes text(most);
    std::size_t size = 0;
    while (const auto count = TRY(file.read(std::span(text).subspan(size), wish_.stop)))
        size += count;
    text.resize(size);
    return text;
}

Answer<void> Target::write_zeros(RemoteFile& file, std::uint64_t from) const {
    const Bytes zeros(longest_sent_at_once);
    file.start_at(from);
    auto left = wish_.size - from;
    for (; left > zeros.size(); left -= zeros.size()) {
        TRY(file.write_all(zeros, wish_.stop));
        wish_.on_progress();
    }
    TRY(write_whole(file, ByteView(zeros).first(left), wish_.stop));
    wish_.on_progress();
    return file.flush(wish_.stop);
}

// Learns whose the new file is.
void Target::note_owner() {
    if (!looking_)
        return;
    const auto& owner = *wish_.old->owner;
    const auto given = giving_owner_(wish_.stop);
    auto now = std::exchange(looking_, nullptr)(wish_.stop);
    if (given && now && now->owner != owner) // a server may work on several requests at once
        now = file_->stat(wish_.stop);
    has_owner_ = now && now->owner == owner;
    if (now && !has_owner_)
        other_owner_ = now->owner;
}

// Where the new file can't get the old one's owner, the old one itself is opened, if the user may write it.
// That isn't tried before the text can follow at once, since some servers empty a file as soon as it is
// opened to be written. False if the new file may have the place all the same.
Answer<bool> Target::open_for_owner() {
    if (!other_owner_)
        return false;
    const auto opened = open_old_itself();
    if (opened)
        return true;
    // Nobody's file is taken from them: who may not write it can't put another in its place either, even if
    // the folder would allow that.
    const auto& error = opened.error();
    const bool is_theirs =
        error.is(StatusCode::permission_denied) && other_owner_->uid != wish_.old->owner->uid;
    if (is_theirs || is_refused_ || error.kind != SftpError::Kind::status)
        return Fail(error);
    other_owner_.reset();
    return false;
}

Answer<void> Target::write(ByteView bytes) {
    const auto is_there = std::min<std::uint64_t>(bytes.size(), kept() - std::min(kept(), seen_));
    digest_.add(bytes);
    seen_ += bytes.size();
    return noted(file_->write_all(bytes.subspan(is_there), wish_.stop));
}

Answer<void> Target::noted(Answer<void> written) {
    is_refused_ |= !written && written.error().is_refusal();
    if (!written && written.error().text == "Failure") // OpenSSH's server gives no reasons
        written.error().text = no_room;
    return written;
}

Answer<void> Target::end() {
    const auto& stop = wish_.stop;
    text_ = {.size = seen_, .digest = digest_.finish()};
    TRY(noted(file_->flush(stop)));
    note_owner();
    const auto size = file_->confirmed();
    if (is_old_itself_ && size != wish_.size) // the source has changed its size meanwhile
        TRY(file_->set_stat({.size = size}, stop));
    if (lies_beside() && !other_owner_)
        giving_permissions_ = begin_permissions(*file_);
    if (wish_.times)
        dating_ = file_->begin_set_stat({.times = wish_.times});
    else
        dated_ = file_->begin_stat();
    closing_ = file_->begin_close();
    return {};
}

// With set-id bits, a program runs as the file's owner. If that is somebody else now, the new file doesn't
// get them: the old one's owner could have set them for that, and could write a program into the file.
Pending<void> Target::begin_permissions(RemoteFile& file) const {
    const auto permissions = wish_.old ? wish_.old->permissions : wish_.permissions;
    if (!permissions)
        return {};
    return file.begin_set_stat({.permissions = *permissions & (has_owner_ ? ~0u : ~ModeChange::special)});
}

Answer<void> Target::closed() {
    auto closed = noted(closing_(wish_.stop));
    if (!closed && closed.error().kind == SftpError::Kind::timeout)
        return closed;
    if (auto giving = std::exchange(giving_permissions_, nullptr))
        warn_of(giving(wish_.stop), "restore the original mode");
    if (auto dating = std::exchange(dating_, nullptr))
        warn_of(dating(wish_.stop), "set the date");
    bool is_short = false;
    if (auto dated = std::exchange(dated_, nullptr)) {
        const auto there = status_from(dated(wish_.stop).value_or(Attributes()));
        text_.modified = there.modified;
        is_short = there.size > 0 && there.size < wish_.text.size();
    }
    // Whoever tells only now that there is no room would tell it too late for the old text.
    is_refused_ = false;
    if (closed && is_short && has_only_beginning())
        return noted(Fail(SftpError{SftpError::Kind::status, no_room, StatusCode::failure}));
    return closed;
}

// Whether the server has said that it has written all when only the beginning had room. A size that is too
// small doesn't tell it: some servers know only that of a closed file, and some drives compress a text or
// keep its line ends in another form.
bool Target::has_only_beginning() const {
    const auto there = read(path_, wish_.text.size());
    return there && !there->empty() && there->size() < wish_.text.size() &&
           as_text(wish_.text).starts_with(as_text(*there));
}

Result<bool, AppError> Target::finish() {
    if (!lies_beside()) {
        if (whole_.empty())
            return true;
        const auto removed = sftp_->remove(whole_, wish_.stop);
        warn_of(removed, "remove the copy");
        if (!removed && removed.error().is_refusal() && !other_owner_) // it couldn't take the old name either
            sftp_->note_keeps_names();
        return true;
    }
    const bool has_permissions = !other_owner_;
    if (TRY(step(open_for_owner(), operation, "Failed to write content")))
        return false;
    if (!has_permissions)
        if (auto file = sftp_->open(path_, OpenMode::read, {}, wish_.stop))
            if (auto giving = begin_permissions(*file))
                warn_of(giving(wish_.stop), "restore the original mode");
    TRY(step(check_old(*sftp_, wish_, text_), operation, "Failed to replace the old file"));
    const auto placed = put_in_place(*sftp_, path_, wish_.path);
    if (placed)
        return true;
    const auto* io = placed.error().as<IoError>();
    if (!io || io->code != EBUSY)
        return Fail(placed.error());
    TRY(step(open_old_itself(), operation, "Failed to write content"));
    return false;
}

bool Target::remove() {
    file_.reset(); // some servers don't remove an open file
    return !is_old_itself_ && sftp_->remove(path_, wish_.stop);
}

AppError Target::told(const AppError& failure) const {
    return is_old_itself_ || has_left_zeros_ ? half_written(failure, whole_) : failure;
}

} // namespace velith::sftp
