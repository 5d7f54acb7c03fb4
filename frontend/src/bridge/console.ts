import { callCommand } from './commands'

declare global {
  interface Window {
    __velithLoggerInitialized?: boolean
  }
}

const levels = { trace: 1, debug: 2, log: 3, info: 3, warn: 4, error: 5 } as const
const longestChain = 5

/** Sends every line of the console to the log of the program as well. */
export function forwardConsole() {
  if (window.__velithLoggerInitialized) return
  window.__velithLoggerInitialized = true
  for (const [method, level] of Object.entries(levels) as [keyof typeof levels, number][]) {
    const original = console[method]
    console[method] = (...parts: unknown[]) => {
      original.apply(console, parts)
      const message = parts.map(partText).join(' ')
      // A line that can't be sent must not be logged in its turn: that would never end.
      callCommand('plugin:log|log', { level, message, location: callerIn(new Error().stack) }).catch(() => {})
    }
  }
}

function partText(part: unknown): string {
  if (!(part instanceof Error)) return plainText(part)
  let text = traceOf(part)
  let cause = part.cause
  for (let depth = 0; depth < longestChain && cause !== undefined && cause !== null; ++depth) {
    const known = cause instanceof Error
    text += `\nCaused by: ${known ? traceOf(cause as Error) : plainText(cause)}`
    cause = known ? (cause as Error).cause : undefined
  }
  return text
}

/** WebKit leaves the name and the message out of the trace. */
function traceOf(error: Error): string {
  const title = `${error.name}: ${error.message}`
  if (!error.stack) return title
  return error.stack.includes(error.message) ? error.stack : `${title}\n${error.stack}`
}

function plainText(value: unknown): string {
  if (typeof value !== 'object' || value === null) return String(value)
  try {
    return JSON.stringify(value)
  } catch {
    return String(value)
  }
}

/** The place that called the console: the first frame is the replaced method itself. */
export function callerIn(stack: string | undefined): string | undefined {
  return stack?.split('\n').filter(line => /@.+:\d+:\d+$/.test(line))[1]
}
