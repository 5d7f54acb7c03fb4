/*
 * Keeps a thread-local pointer to the thread's Patience, so that lasts_on_this_thread() can ask
 * `lasts_` without being handed the object.
 */
#include "sftp/client/patience.h"

namespace velith::sftp {

namespace {

thread_local const Patience* of_this_thread = nullptr;

} // namespace

Patience::Patience(std::function<bool()> lasts) : lasts_(std::move(lasts)) {
    of_this_thread = this;
}

Patience::~Patience() {
    of_this_thread = nullptr;
}

bool Patience::lasts_on_this_thread() {
    return of_this_thread && of_this_thread->lasts_();
}

} // namespace velith::sftp
