import { compare } from '../compare.mjs'

for (const [name, most, ...way] of [
  ['the prompt of a server', 0.6, 0, 0],
  ['the same with a round trip of 50 ms', 0.85, 0, 50],
  ['the prompt behind two jump hosts', 0.6, 2, 0],
])
  compare(
    ['bench/bench_connect', 'velith', ...way],
    ['bench/bench_connect', 'ssh', ...way],
    [[name, 'ms', most]],
  )

for (const [kind, name, unit, most] of [
  ['flood', '50 MB of text through a terminal', 'ms', 1],
  ['echo', 'a key until it is back', 'µs', 1.3],
  ['busy', 'the same beside nine printing terminals', 'µs', 1.7],
  ['memory', 'memory of one more terminal', 'kB', 0.2],
])
  compare(
    ['bench/bench_terminal', 'velith', kind],
    ['bench/bench_terminal', 'ssh', kind],
    [[name, unit, most]],
    5,
  )
