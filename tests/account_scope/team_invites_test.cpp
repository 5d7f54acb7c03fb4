/*
 * Pins the JSON text of the team invite results, member names included. Members left unset are
 * still written: the head is given no tekVersion or firstUse and comes out with null and false,
 * apart from the verification's own 2 and true.
 */
#include "account_scope/team_invites.h"
#include "utils/json.h"

#include <gtest/gtest.h>

namespace velith::account_scope {
namespace {

TEST(TeamInvites, AreAnsweredWithEveryMemberInItsPlace) {
    EXPECT_EQ(json::to_text(CreateInviteBlobResult{"b", "n"}), R"({"inviteBlob":"b","inviteBlobNonce":"n"})");
    const AcceptTeamInviteResult accepted{"k", "n", 2, {{.seq = 7, .hash = "h"}, 2, "u1", true}};
    EXPECT_EQ(json::to_text(accepted), R"({"encryptedTek":"k","tekNonce":"n","tekVersion":2,"verification":{)"
                                       R"("head":{"seq":7,"hash":"h","tekVersion":null,"firstUse":false},)"
                                       R"("tekVersion":2,"keySignerUserId":"u1","firstUse":true}})");
}

} // namespace
} // namespace velith::account_scope
