// Measures in turns with the peer, in a desktop of its own, and prints ratios of the medians.
import { execFileSync, spawnSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { availableParallelism } from 'node:os'

const folder = process.argv[2]
const rounds = Number(process.argv[3] ?? 11)

const measure = (program, ...args) => {
  if (typeof program === 'function') return program()
  const { stdout, stderr } = spawnSync(`${folder}/${program}`, args, { encoding: 'utf8' })
  const values = stdout.trim().split('\n').at(-1).split(' ').map(Number)
  if (!values.every(value => value > 0)) throw Error(`${program} ${args.join(' ')}: ${stdout}${stderr}`)
  return values
}
const median = values => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]

function compare(ours, theirs, rows, times = rounds) {
  const runs = Array.from({ length: times }, () => [measure(...ours), measure(...theirs)])
  rows.forEach(([name, unit, most], i) => {
    const [own, peer] = [0, 1].map(side => median(runs.map(run => run[side][i])))
    const values = `${own.toFixed(0)} ${unit} : ${peer.toFixed(0)} ${unit}`
    console.log(`${name.padEnd(44)}${(own / peer).toFixed(2).padStart(6)}   at most ${most}   ${values}`)
  })
}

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
compare(
  ['bench/bench_window', 'folders'],
  ['bench/bench_window', 'folder'],
  [['1,000 folders at once, not one by one', 'ms', 0.5]],
)
const cost = ['-id', '-t', '3', '-k', '262144', '-p', '2', '-l', '32', '-r']
const deriveKey = () => {
  const start = performance.now()
  execFileSync('argon2', ['0123456789abcdef', ...cost], { input: 'correct horse' })
  return [performance.now() - start]
}
compare(['bench/bench_unlock'], [deriveKey], [['unlocking a vault, not its bare key', 'ms', 1.1]], 9)
const keys = `${process.env.HOME}/keys`
const names = Array.from({ length: 64 }, (_, i) => `${keys}/${i}`)
mkdirSync(keys)
for (const name of names) execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', 'pw', '-f', name])
const openOneByOne = () => {
  const start = performance.now()
  for (const name of names) execFileSync('ssh-keygen', ['-y', '-P', 'pw', '-f', name])
  return [performance.now() - start]
}
compare(
  ['bench/open_keys', keys, 'pw'],
  [openOneByOne],
  [['64 keys with passphrases', 'ms', 2 / availableParallelism()]],
  3,
)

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

const { status } = spawnSync(`${folder}/bench/bench_cache`, { stdio: 'inherit' })
if (status !== 0) throw Error('bench_cache failed')
