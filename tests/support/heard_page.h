#pragma once

#include "shell/app.h"
#include "shell/app_core.h"
#include "support/comes_true.h"
#include "utils/base64.h"
#include "utils/bytes.h"

#include <chrono>
#include <memory>
#include <semaphore>
#include <string>

namespace velith::support {

// A window's page as far as it hears: events and answers leave its outbox in the order in which they were
// posted.
class HeardPage {
  public:
    struct Message {
        std::string name; // of the event; empty for an answer
        std::string text; // JSON, or the event's bytes
    };

    explicit HeardPage(const shell::App& app) : app_(app) { page_.outbox->begin_load(page_.load); }

    ~HeardPage() { close(); }

    void close() { app_.core().events.forget(*page_.outbox); }

    void listen(const std::string& event) { app_.core().events.listen(page_, event, "main", 1); }

    // As the dispatcher does: what guards the answer goes once it was posted.
    void take(const auto& answer) { page_.outbox->post_answer(page_.load, 1, answer.ok, answer.text.view()); }

    // The next one; an empty message when none came in time.
    Message next(std::chrono::steady_clock::duration timeout = patience) {
        while (rest_.empty()) {
            if (const auto script = page_.outbox->next_script()) {
                rest_ = script->reveal();
                rest_.erase(0, rest_.find(',') + 1); // behind the loading
                size_ = std::stoul(rest_);
                rest_.erase(0, rest_.find(','));
            } else if (!woken_->try_acquire_for(timeout)) {
                return {};
            }
        }
        // ,[2,'name',[3,4,],'payload'] or ,[0,12,1,'payload'], and ); at the end.
        const char kind = rest_.at(2);
        at_ = 4;
        Message message;
        if (kind != '0')
            message.name = literal();
        message.text = literal();
        if (kind == '2')
            message.text = as_text(base64::decode(message.text).value());
        rest_.erase(0, at_ + 1);
        if (rest_ == ");") {
            rest_.clear();
            page_.outbox->confirm(page_.load, size_);
        }
        return message;
    }

  private:
    // The next text in quotes.
    std::string literal() {
        std::string text;
        for (at_ = rest_.find('\'', at_) + 1; rest_.at(at_) != '\''; ++at_)
            text += rest_[at_] == '\\' ? rest_[++at_] : rest_[at_];
        ++at_;
        return text;
    }

    using Woken = std::counting_semaphore<>;

    shell::App app_;
    std::shared_ptr<Woken> woken_ = std::make_shared<Woken>(0); // a late event may outlive the page
    shell::Events::Page page_{std::make_shared<shell::Outbox>([woken = woken_] { woken->release(); }), 1};
    std::string rest_; // of the script that the page is reading
    std::size_t size_ = 0;
    std::size_t at_ = 0;
};

} // namespace velith::support
