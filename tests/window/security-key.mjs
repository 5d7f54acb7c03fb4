// Software security keys with the PIN "1234", for a program that was started with `keysArgument`.
import { spawn } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { createInterface } from 'node:readline'

const folder = `${process.env.XDG_RUNTIME_DIR}/keys`
mkdirSync(folder, { recursive: true })

export const keysArgument = `--security-keys=${folder}`

export async function plugInKey(name) {
  const path = `${folder}/${name}`
  // It is built beside the server.
  const key = spawn(`${dirname(process.env.SSH_SERVER)}/security_key`, [path], {
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  const answers = createInterface(key.stdout)[Symbol.asyncIterator]()
  /** Gives one of the orders of security_key.cpp, and the key's state after it. */
  const tell = async (order = '') => {
    key.stdin.write(`${order}\n`)
    const [tries, touches] = (await answers.next()).value.split(' ').map(Number)
    return { tries, touches }
  }
  await tell()
  return { path, tell, stop: () => key.stdin.end() }
}
