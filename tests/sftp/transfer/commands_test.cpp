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
    const auto missing = call("sftp_enqueue_upload",
                              {{"sessionId", "s"}, {"localPath", "/no/file"}, {"remotePath", "/no/place"}});
    for (const auto& id : {up, down, missing})
        outcome(id);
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

    gate_.check = [](std::string_view work) { return Fail(fmt::format("No {} before the update", work)); };
    for (const auto [command, work] : {std::pair{"upload", "file upload"},
                                       {"download", "file download"},
                                       {"directory_upload", "folder upload"},
                                       {"directory_download", "folder download"}})
        EXPECT_EQ(call(std::string("sftp_enqueue_") + command,
                       {{"sessionId", "s"}, {"localPath", here_.path()}, {"remotePath", there_.path()}}),
                  fmt::format("No {} before the update", work));
    EXPECT_TRUE(queue_.list_all_jobs().empty());
    EXPECT_TRUE(queue_.list_batches("s").empty());
}

TEST_F(Transfers, AnUnknownJobIsNamed) {
    for (const auto [command, phrase] : {std::pair{"sftp_pause_job", "pause job"},
                                         {"sftp_resume_job", "resume job"},
                                         {"sftp_cancel_job", "cancel job"},
                                         {"sftp_retry_job", "retry job"},
                                         {"sftp_resolve_conflict", "resolve conflict"}})
        EXPECT_EQ(call(command, {{"jobId", "x"}, {"policy", "skip"}}),
                  fmt::format("Failed to {}: Not found: Job not found: x", phrase));
}

} // namespace velith::sftp
