/*
 * Drives the transfer commands by name with JSON arguments and checks their answers, the jobs they
 * queue and the requests that reach the server. Commands that are accepted answer with a job's id,
 * and the work follows later, so tests wait for the outcome before they look at files or lists.
 * Refused commands must leave the queue empty.
 */
#include "transfers.h"

namespace velith::sftp {

TEST_F(Transfers, CommandsQueueFilesAndListThemInOrder) {
    put(here_ / "up", "12345");
    put(there_ / "down", "123");
    const auto up = call("sftp_enqueue_upload", {{"sessionId", "s"},
                                                 {"localPath", here_ / "up"},
                                                 {"remotePath", there_ / "up"},
                                                 {"conflictPolicy", "overwriteIfNewer"}});
    const auto down = call("sftp_enqueue_download", {{"sessionId", "s"},
                                                     {"remotePath", there_ / "down"},
                                                     {"localPath", here_ / "down"},
                                                     {"parentBatchId", "b"}});
    // A missing local file doesn't stop the command. The job is queued like any other and fails
    // when it runs, so the list shows it with an error and without a total size.
    const auto missing = call("sftp_enqueue_upload",
                              {{"sessionId", "s"}, {"localPath", "/no/file"}, {"remotePath", "/no/place"}});
    // Waits for all three jobs, because the list would otherwise show whatever state they happened
    // to be in.
    for (const auto& id : {up, down, missing})
        outcome(id);
    // The jobs come in the order in which they were queued, however they ended. Optional fields
    // appear just where they have a value: the policy in the first job, the batch in the second,
    // the error in the third.
    EXPECT_EQ(
        call("sftp_list_jobs", {{"sessionId", "s"}}),
        fmt::format(R"([{{"jobId":"{2}","sessionId":"s","direction":"upload","localPath":"{0}/up",)"
                    R"("remotePath":"{1}/up","status":"completed","totalBytes":5,"transferredBytes":5,)"
                    R"("conflictPolicy":"overwriteIfNewer"}},)"
                    R"({{"jobId":"{3}","sessionId":"s","direction":"download","localPath":"{0}/down",)"
                    R"("remotePath":"{1}/down","status":"completed","totalBytes":3,"transferredBytes":3,)"
                    R"("parentBatchId":"b"}},)"
                    R"({{"jobId":"{4}","sessionId":"s","direction":"upload","localPath":"/no/file",)"
                    R"("remotePath":"/no/place","status":"failed","transferredBytes":0,)"
                    R"("errorMessage":"IO error: No such file or directory"}}])",
                    here_.path().native(), there_.path().native(), up, down, missing));
    EXPECT_EQ(call("sftp_list_jobs", {{"sessionId", "unknown"}}), "[]");
}

TEST_F(Transfers, RefusalsQueueNothing) {
    // Some rows have two faults and so fix the order of the checks. A download to "/a/../b" with
    // an unknown session is refused for its path, while a folder upload of "/no" with an unknown
    // session is refused for the session.
    const struct {
        const char *command, *session_id, *local_path, *remote_path, *answer;
    } cases[] = {
        {"upload", "gone", "/a", "/a", "upload: Not found: SFTP session gone"},
        {"upload", "s", "/usr", "/a", "upload: Invalid input: Directory transfer not supported yet."},
        {"download", "gone", "/a", "/a", "download: Not found: SFTP session gone"},
        {"download", "gone", "/a/../b", "/a",
         "download: Invalid input: Rejected download destination containing parent-directory traversal: "
         "/a/../b"},
        {"download", "s", "/a", "/usr",
         "download: Invalid input: Use enqueue_directory_download for directories."},
        {"directory_upload", "gone", "/no", "/a", "directory upload: Not found: SFTP session gone"},
        {"directory_upload", "s", "/no", "/a",
         "directory upload: IO error: Failed to inspect '/no': No such file or directory"},
        {"directory_upload", "s", "/etc/passwd", "/a",
         "directory upload: Invalid input: Folder upload requires a directory: /etc/passwd"},
        {"directory_download", "s", "/a", "/no",
         "directory download: IO error: Failed to inspect remote directory: No such file"},
        {"directory_download", "s", "/a", "/etc/passwd",
         "directory download: Invalid input: Folder download requires a directory: /etc/passwd"},
    };

    for (const auto& [command, session_id, local_path, remote_path, answer] : cases)
        EXPECT_EQ(call(std::string("sftp_enqueue_") + command,
                       {{"sessionId", session_id}, {"localPath", local_path}, {"remotePath", remote_path}}),
                  std::string("Failed to enqueue ") + answer);

    // Replaced after the cases above, which need an open gate to reach their own refusals.
    gate_.check = [](std::string_view work) { return Fail(fmt::format("No {} before the update", work)); };
    for (const auto [command, work] : {std::pair{"upload", "file upload"},
                                       {"download", "file download"},
                                       {"directory_upload", "folder upload"},
                                       {"directory_download", "folder download"}})
        EXPECT_EQ(call(std::string("sftp_enqueue_") + command,
                       {{"sessionId", "s"}, {"localPath", here_.path()}, {"remotePath", there_.path()}}),
                  fmt::format("No {} before the update", work));
    // Covers both rounds of refusals. Folder transfers are looked up as batches as well, since
    // they could leave one without a job.
    EXPECT_TRUE(queue_.list_all_jobs().empty());
    EXPECT_TRUE(queue_.list_batches("s").empty());
}

// The server judges them as it does every program's.
TEST_F(Transfers, PathsOfAnOrdinaryUserAreSentAsTheyAre) {
    create_directory(there_ / "disk");
    create_symlink(there_ / "disk", there_ / "site");
    // Changes the owner of the link itself, not of the folder it leads to. A failure stops the
    // test, because the paths below are meant to lead through a link of that owner.
    ASSERT_EQ(::lchown((there_ / "site").c_str(), 1001, 1001), 0);
    put(here_ / "www/sub/file", "text");
    // Every path goes through the link, and an empty name gives the link with a slash at the end.
    const auto at = [&](const char* name) { return (there_ / "site" / name).native(); };
    // The order matters, as later calls use what earlier ones made: "new" is created, written,
    // read, renamed to "moved" and deleted, and the uploads provide what the downloads fetch.
    const std::pair<const char*, std::map<std::string, std::string>> calls[] = {
        {"list_dir", {{"path", at("")}}},
        {"create_file", {{"path", at("new")}}},
        {"write_file", {{"path", at("new")}, {"content", "text"}}},
        {"read_file", {{"path", at("new")}}},
        {"check_exists", {{"path", at("new")}}},
        {"resolve_link", {{"path", at("new")}}},
        {"rename", {{"from", at("new")}, {"to", at("moved")}}},
        {"delete", {{"path", at("moved")}}},
        {"mkdir", {{"path", at("www")}}},
        {"enqueue_upload", {{"localPath", here_ / "www/sub/file"}, {"remotePath", at("file")}}},
        {"enqueue_directory_upload", {{"localPath", here_ / "www"}, {"remotePath", at("www")}}},
        {"enqueue_download", {{"localPath", here_ / "back"}, {"remotePath", at("file")}}},
        {"enqueue_directory_download", {{"localPath", here_ / "folder"}, {"remotePath", at("www")}}}};
    // Copied, not referenced, because the session id is added to the arguments of each call.
    for (auto [command, arguments] : calls) {
        arguments["sessionId"] = "s";
        const auto answer = call(std::string("sftp_") + command, arguments);
        EXPECT_FALSE(answer.starts_with("Failed")) << answer;
        // Waits for all jobs so far before the next call, so that an upload is complete when its
        // download begins.
        for (const auto& job : queue_.list_all_jobs())
            EXPECT_EQ(outcome(job.jobId), "completed");
    }
    // JSON has no octal numbers: 448 is 7 * 64, which is mode 0700. It stands apart from the calls
    // above because their arguments are all strings.
    EXPECT_EQ(call("sftp_chmod", fmt::format(R"({{"sessionId":"s","path":"{}","mode":448}})", at("file"))),
              "null");
    // Both downloads bring back the one text that was uploaded twice, once by itself and once
    // inside the folder.
    EXPECT_EQ(content_of(here_ / "folder/sub/file") + content_of(here_ / "back"), "texttext");

    using enum PacketType;
    // Looks at what the server was really asked, since an answer alone doesn't show which path was
    // sent.
    for (const auto type : {open, opendir, lstat, stat, setstat, remove, mkdir, rename, realpath})
        for (const auto& request : server_.requests(type))
            EXPECT_TRUE(request.subject().starts_with(there_.path().native())) << request.subject();
    // The client doesn't follow the link by itself. Even the resolve_link call above manages
    // without this request.
    EXPECT_TRUE(server_.requests(readlink).empty());
}

TEST_F(Transfers, AnUnknownJobIsNamed) {
    // One set of arguments serves all five commands. The policy does no harm to those that have no
    // conflict to resolve.
    for (const auto [command, phrase] : {std::pair{"sftp_pause_job", "pause job"},
                                         {"sftp_resume_job", "resume job"},
                                         {"sftp_cancel_job", "cancel job"},
                                         {"sftp_retry_job", "retry job"},
                                         {"sftp_resolve_conflict", "resolve conflict"}})
        EXPECT_EQ(call(command, {{"jobId", "x"}, {"policy", "skip"}}),
                  fmt::format("Failed to {}: Not found: Job not found: x", phrase));
}

} // namespace velith::sftp
