import { spawnSync } from 'node:child_process'

import { compare, measureAside } from '../compare.mjs'

const program = 'bench/bench_files'
// Since version 0.11 the protocol library lets a server send no more than 2 MiB ahead, as sftp does.
const isAheadOfSftp = spawnSync('pkg-config', ['--atleast-version=0.11', 'libssh']).status !== 0

for (const [name, most, times, ...task] of [
  ['200 MB down', 1.15, 5, 'down', 0],
  ['200 MB up with its check', 1.2, 5, 'up', 0],
  ['200 MB down, round trip of 50 ms', isAheadOfSftp ? 0.4 : 1.15, 1, 'down', 50],
  ['200 MB up with its check, 50 ms', isAheadOfSftp ? 0.75 : 1.2, 1, 'up', 50],
  ['10,000 small files down', 1.5, 3, 'folder_down', 0, 10_000],
  ['10,000 small files up', 2, 3, 'folder_up', 0, 10_000],
  ['a folder of 99,998 entries', 1, 3, 'list', 0, 99_998],
])
  compare([program, 'velith', ...task], [program, 'sftp', ...task], [[name, 'ms', most]], times)

// These do little but wait for the line, for up to a minute each: so they run side by side, and once.
const against = (...task) => [
  ['velith', ...task],
  ['sftp', ...task],
]
const waiting = [
  ['a folder of 99,998 entries, 50 ms', 0.1, against('list', 50, 99_998)],
  ['500 small files down, 20 ms', 0.06, against('folder_down', 20, 500)],
  ['500 small files up, 20 ms', 0.5, against('folder_up', 20, 500)],
  ['500 small files over old ones, 20 ms', 0.8, against('over', 20, 500)],
  ['deleting a folder of 500 files, 20 ms', 0.1, against('delete', 20, 500)],
  [
    'a listing during an upload : an idle one',
    25,
    [
      ['velith', 'list_busy', 20, 20],
      ['velith', 'list_idle', 20, 20],
    ],
  ],
]
const measured = await Promise.all(
  waiting.map(([, , sides]) => Promise.all(sides.map(side => measureAside(program, ...side)))),
)
waiting.forEach(([name, most], i) => {
  const [ours, theirs] = measured[i]
  compare([() => ours], [() => theirs], [[name, 'ms', most]], 1)
})
