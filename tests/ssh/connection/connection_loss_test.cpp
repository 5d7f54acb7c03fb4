/*
 * Checks how the reason for a lost connection becomes a kind and a message in JSON, and how words
 * from a server are cut and cleaned before people see them. A table of reasons goes through
 * ConnectionLoss::from_reason and json::to_text, and readable is called directly.
 */
#include "ssh/connection/connection_loss.h"
#include "utils/json.h"

#include <cerrno>
#include <cstring>
#include <gtest/gtest.h>

using namespace velith;
using namespace velith::ssh;

TEST(ConnectionLoss, ComesFromTheReason) {
    // Takes the wording from strerror at run time, so the rows hold whatever the C library calls
    // an error.
    const auto system = [](int error) { return std::string("Socket error: ") + std::strerror(error); };

    const struct {
        std::string reason;
        std::string json;
    } cases[] = {
        {"Received SSH_MSG_DISCONNECT: 2:Too many: really",
         R"({"kind":"closedByHost","message":"Too many: really"})"},
        {"Received SSH_MSG_DISCONNECT: 11:\tIdle timeout\n",
         R"({"kind":"closedByHost","message":"Idle timeout"})"},
        {"Received SSH_MSG_DISCONNECT: 11: \r\n", R"({"kind":"closedByHost","message":""})"},
        {"Socket error: disconnected", R"({"kind":"ended"})"},
        {system(ECONNRESET), R"({"kind":"reset"})"},
        {system(EPIPE), R"({"kind":"reset"})"},
        {system(ENETDOWN), R"({"kind":"unreachable"})"},
        {system(ETIMEDOUT), R"({"kind":"timedOut"})"},
        {system(ECONNREFUSED), R"({"kind":"other"})"},
        {"Packet len too high", R"({"kind":"other"})"},
    };

    for (const auto& [reason, json] : cases)
        EXPECT_EQ(json::to_text(ConnectionLoss::from_reason(reason)), json) << reason;
}

TEST(ConnectionLoss, CutsWhatAServerSays) {
    std::string umlauts;
    // Each letter takes two bytes in UTF-8, so 400 of the 600 bytes are 200 whole letters.
    for (int i = 0; i < 300; ++i)
        umlauts += "ä";
    EXPECT_EQ(readable(umlauts), umlauts.substr(0, 400));
    // The cut after 200 characters falls among the 20 spaces, which are then trimmed as well.
    EXPECT_EQ(readable("  " + std::string(190, 'x') + std::string(20, ' ') + "y"), std::string(190, 'x'));
    EXPECT_EQ(readable("\x1b[31mred"), "[31mred");
}
