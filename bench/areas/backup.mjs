import { execFileSync } from 'node:child_process'

import { deriveKey } from '../argon2.mjs'
import { compare } from '../compare.mjs'

const bareKeys = () => {
  const [[first], [second]] = [deriveKey(), deriveKey()]
  return [first + second, first]
}
compare(
  ['bench/bench_backup', 'export'],
  [bareKeys],
  [
    ['exporting a backup, not its two bare keys', 'ms', 1.15],
    ['importing it, not its bare key', 'ms', 1.2],
  ],
  9,
)

const document = `${process.env.HOME}/document.json`
const [recipient] = /age1\w+/.exec(execFileSync('age-keygen', { encoding: 'utf8', stdio: 'pipe' }))
const encrypt = () => {
  const start = performance.now()
  execFileSync('age', ['-a', '-r', recipient, '-o', `${document}.age`, document])
  return [performance.now() - start]
}
compare(
  ['bench/bench_backup', 'daily', document],
  [encrypt],
  [['daily backup of 10,000 hosts, not age', 'ms', 7]],
  9,
)
