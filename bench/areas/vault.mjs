import { execFileSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { availableParallelism } from 'node:os'

import { deriveKey } from '../argon2.mjs'
import { compare } from '../compare.mjs'

compare(
  ['bench/bench_window', 'folders'],
  ['bench/bench_window', 'folder'],
  [['1,000 folders at once, not one by one', 'ms', 0.5]],
)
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
