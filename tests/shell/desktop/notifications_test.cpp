#include "shell/notifications.h"
#include "support/main_loop.h"
#include "support/notification_service.h"

using namespace velith;

TEST(Notifications, AreShownReplacedClickedAndTakenBack) {
    support::NotificationService service;
    shell::Notifications notifications;
    std::vector<std::string> heard;
    notifications.listen([&](std::int32_t id, std::string_view action) {
        heard.push_back(std::to_string(id) + " " + std::string(action));
    });
    ASSERT_TRUE(notifications.is_available());

    // The service numbers what it shows from 1, so -7 becomes 1 and 8 becomes 2; clicks must be
    // translated back.
    ASSERT_TRUE(notifications.show(-7, "One", "<a href='x'>a & b"));
    ASSERT_TRUE(notifications.show(8, "Two", "\xff"));
    ASSERT_TRUE(notifications.show(-7, "One", "again"));
    service.click(99); // another program's
    service.click(1);
    service.click(2);
    support::run_until([&] { return heard.size() == 2; });
    EXPECT_EQ(heard, (std::vector<std::string>{"-7 tap", "8 tap"}));

    // A closed notification is forgotten, so taking back 8 later sends nothing.
    service.close(2);
    service.click(1);
    support::run_until([&] { return heard.size() == 4; });
    EXPECT_EQ(heard[2], "8 closed");
    notifications.take_back(std::vector{8, -7, 5}); // the first isn't shown any more, the last never was
    support::run_until([&] { return service.calls().size() == 4; });
    // The number behind Notify is the one to replace, 0 for a new one. Bodies are escaped because
    // the service may read them as markup.
    const std::vector<std::string> expected{"Notify 0 One: &lt;a href=&apos;x&apos;&gt;a &amp; b",
                                            "Notify 0 Two: \u{FFFD}", "Notify 1 One: again",
                                            "CloseNotification 1"};
    EXPECT_EQ(service.calls(), expected);
}

TEST(Notifications, SayThatNobodyShowsThem) {
    shell::Notifications notifications;
    EXPECT_FALSE(notifications.show(1, "Title", "body"));
}
