import type { Client } from './opaque-worker'

/**
 * The cost of stretching a password, as for a local vault. It is never taken from a server, which could make guessing
 * cheap.
 */
export const keyStretching = { 'argon2id-custom': { memory: 262_144, iterations: 3, parallelism: 2 } }

interface Exchange {
  worker: Worker
  failed: Promise<never>
}

let running: (Exchange & { users: number }) | undefined

/**
 * Keeps the worker for all steps of `work`, and ends it with the last of them, since a worker never gives memory back.
 */
export async function withExchange<T>(work: () => Promise<T>): Promise<T> {
  const shared = (running ??= { ...start(), users: 0 })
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
    const first = await ask(running!, step, input)
    if (!first.isTrap) return outputOf(first)
    // The module stops like this when it gets no memory. A moment later there may be some, but only for a new worker.
    const second = start()
    const answer = await ask(second, step, input).finally(() => second.worker.terminate())
    if (answer.isTrap)
      throw new Error('The password could not be checked. This computer may have too little free memory.')
    return outputOf(answer)
  })
}

interface Answer {
  output?: never
  error?: string
  /** The module itself has stopped, so it isn't the input that was wrong. */
  isTrap?: boolean
}

function outputOf({ output, error }: Answer) {
  if (error) throw new Error(`The password exchange failed: ${error}`)
  return output!
}

async function ask({ worker, failed }: Exchange, step: string, input: unknown): Promise<Answer> {
  const { port1, port2 } = new MessageChannel()
  const answered = new Promise<MessageEvent<Answer>>(resolve => (port1.onmessage = resolve))
  worker.postMessage({ step, input }, [port2])
  return (await Promise.race([answered, failed]).finally(() => port1.close())).data
}

function start(): Exchange {
  const worker = new Worker(new URL('./opaque-worker.ts', import.meta.url), { type: 'module' })
  const failed = new Promise<never>((_, reject) => {
    worker.onerror = () => reject(new Error('The password exchange could not be started.'))
  })
  failed.catch(() => {})
  return { worker, failed }
}
