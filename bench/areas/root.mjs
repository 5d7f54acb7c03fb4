import { compare } from '../compare.mjs'

const program = 'bench/bench_root'

for (const [name, most, times, task] of [
  ['200 MB down as root : as a user', 1.2, 5, 'down'],
  ['becoming root where sudo asks', 1.2, 11, 'elevate'],
  ['tar.gz of 400 MB on the server', 1.1, 1, 'tar'],
  ['ZIP of 25,000 small files here', 1.1, 3, 'zip'],
  ['unpacking it', 1, 3, 'unzip'],
])
  compare([program, task, 'velith'], [program, task, 'peer'], [[name, 'ms', most]], times)
