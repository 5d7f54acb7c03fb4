/** How long work may hold the event loop, in ms. A key that is typed meanwhile waits that long at most. */
const longest = 8

/**
 * Lets the event loop have its turn. A message does that also in a hidden window, where timers wait for up to a second.
 */
export const nextTurn = () =>
  new Promise<void>(resolve => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(null)
  })

/** Makes a function for long work to await again and again: from time to time it lets the event loop have its turn. */
export function takingTurns(): () => Promise<void> | undefined {
  let began = performance.now()
  return () => {
    if (performance.now() - began < longest) return undefined
    return nextTurn().then(() => void (began = performance.now()))
  }
}
