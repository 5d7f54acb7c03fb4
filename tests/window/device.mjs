// What the program keeps on the device, looked at and changed from outside.
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'

export const data = `${process.env.HOME}/.local/share/com.morbask.velith`

export function run(command, args, input) {
  const { status, stdout, stderr } = spawnSync(command, args, { input, encoding: 'utf8' })
  assert.equal(status, 0, stderr)
  return stdout.trim()
}

const item = ['service', 'com.velith.vault', 'account', 'vault']
export const keyringDocument = () => Buffer.from(run('secret-tool', ['lookup', ...item]), 'base64').toString()
export const storeKeyringDocument = document =>
  run('secret-tool', ['store', '--label=x', ...item], Buffer.from(document).toString('base64'))
