import { spawnSync } from 'node:child_process'

import { compare } from '../compare.mjs'

// Since its version 10 ssh connects in half the time that it took before; velith takes as long as ever.
const isQuickSsh = Number(/\d+/.exec(spawnSync('ssh', ['-V'], { encoding: 'utf8' }).stderr)) >= 10

for (const [name, most, ...way] of [
  ['the prompt of a server', 0.6, 0, 0, 1],
  ['the same with a round trip of 50 ms', isQuickSsh ? 1.2 : 1, 0, 50, 1],
  ['the prompt behind two jump hosts', isQuickSsh ? 0.8 : 0.6, 2, 0, 1],
  ['30 terminals at once', 0.8, 0, 0, 30],
])
  compare(
    ['bench/bench_connect', 'velith', ...way],
    ['bench/bench_connect', 'ssh', ...way],
    [[name, 'ms', most]],
    7,
  )

for (const [kind, name, unit, most, times = 5] of [
  // Both wait for the server's terminal device, so this row only shows whether velith holds it up. That device
  // can take twice as long as the time before.
  ['flood', '50 MB of text through a terminal', 'ms', 1.3, 15],
  ['echo', 'a key until it is back', 'µs', 1.3],
  ['busy', 'the same beside nine printing terminals', 'µs', 1.7],
  ['memory', 'memory of one more terminal', 'kB', 0.2],
])
  compare(
    ['bench/bench_terminal', 'velith', kind],
    ['bench/bench_terminal', 'ssh', kind],
    [[name, unit, most]],
    times,
  )

compare(
  ['bench/bench_forward', 'velith', 'plenty'],
  ['bench/bench_forward', 'ssh', 'plenty'],
  [
    ['500 MB down through a forward', 'ms', 1.5],
    ['500 MB up through a forward', 'ms', 1.5],
    ['400 short connections through a forward', 'ms', 1.5],
  ],
  5,
)
compare(
  ['bench/bench_forward', 'velith', 'beside'],
  ['bench/bench_forward', 'ssh', 'beside'],
  [['an answer beside an upload at 1 MB/s', 'ms', 0.1]],
  5,
)
