import { execFileSync } from 'node:child_process'

const cost = ['-id', '-t', '3', '-k', '262144', '-p', '2', '-l', '32', '-r']

/** The milliseconds that the reference program takes for one key at the cost of vaults and backups. */
export function deriveKey() {
  const start = performance.now()
  execFileSync('argon2', ['0123456789abcdef', ...cost], { input: 'correct horse' })
  return [performance.now() - start]
}
