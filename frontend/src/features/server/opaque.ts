import type { Client } from './opaque-worker'

/**
 * The cost of stretching a password, as for a local vault. It is never taken from a server, which could make guessing
 * cheap.
 */
export const keyStretching = { 'argon2id-custom': { memory: 262_144, iterations: 3, parallelism: 2 } }

let running: { worker: Worker; failed: Promise<never>; users: number } | undefined

/**
 * Keeps the worker for all steps of `work`, and ends it with the last of them, since a worker never gives memory back.
 */
export async function withExchange<T>(work: () => Promise<T>): Promise<T> {
  const shared = (running ??= start())
  ++shared.users
  try {
    return await work()
  } finally {
    if (--shared.users === 0) {
      shared.worker.terminate()
      running = undefined
    }
  }
}

export function opaque<Step extends keyof Client>(
  step: Step,
  input: Parameters<Client[Step]>[0],
): Promise<ReturnType<Client[Step]>> {
  return withExchange(async () => {
    const { worker, failed } = running!
    const { port1, port2 } = new MessageChannel()
    const answered = new Promise<MessageEvent>(resolve => (port1.onmessage = resolve))
    worker.postMessage({ step, input }, [port2])
    const { data } = await Promise.race([answered, failed]).finally(() => port1.close())
    if (data.error) throw new Error(`The password exchange failed: ${data.error}`)
    return data.output
  })
}

function start() {
  const worker = new Worker(new URL('./opaque-worker.ts', import.meta.url), { type: 'module' })
  const failed = new Promise<never>((_, reject) => {
    worker.onerror = () => reject(new Error('The password exchange could not be started.'))
  })
  failed.catch(() => {})
  return { worker, failed, users: 0 }
}
