import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createInterface } from 'node:readline'

/** The part of the desktop that holds back a log-out. Each answer is the next call that it got. */
export async function startInhibitors(...name) {
  const service = spawn(process.env.INHIBITORS, name, { stdio: ['pipe', 'pipe', 'inherit'] })
  const lines = createInterface(service.stdout)[Symbol.asyncIterator]()
  const next = async () => (await lines.next()).value
  assert.equal(await next(), 'ready')
  return { next, stop: () => (service.stdin.end(), once(service, 'exit')) }
}
