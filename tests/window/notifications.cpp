// The desktop's notification service for as long as standard input is open. Prints the titles and texts that
// it is to show, each on a line. Each line that it reads is the number of one to click on.
#include "support/notification_service.h"

#include <cstdio>
#include <iostream>

int main() {
    velith::support::NotificationService service;
    std::puts("ready");
    std::fflush(stdout);
    const std::jthread printer([&](const std::stop_token& stop) {
        for (std::size_t printed = 0; !stop.stop_requested();
             std::this_thread::sleep_for(std::chrono::milliseconds(50)))
            for (const auto calls = service.calls(); printed < calls.size(); std::fflush(stdout))
                std::puts(calls[printed++].c_str());
    });
    for (guint number; std::cin >> number;)
        service.click(number);
}
