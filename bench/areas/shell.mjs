import { compare, folder } from '../compare.mjs'

const pixels = (program, colour) => ['bench/first_pixels', colour, `${folder}/${program}`]
compare(pixels('velith', '111217'), pixels('bench/bare_view', '112233'), [
  ['start until the first pixels', 'ms', 1.2],
  ['memory after the start', 'MB', 1.15],
])
compare(['bench/bench_window', 'calls'], ['bench/bare_view', 'calls'], [['5,000 small commands', 'ms', 1.5]])
compare(
  ['bench/bench_window', 'events'],
  ['bench/bare_view', 'events'],
  [['200 MB of byte events', 'ms', 1.2]],
)
