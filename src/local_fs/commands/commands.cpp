#include "local_fs/commands/commands.h"

#include "local_fs/text_files.h"

namespace velith::local_fs {

void register_commands(shell::Commands& commands) {
    commands.add("local_read_text_file", read_text_file);
    commands.add("local_write_text_file", write_text_file);
}

} // namespace velith::local_fs
