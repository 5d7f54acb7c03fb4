/**
 * For reading what an event says has changed: one reading at a time, and at most four a second. Whatever asks
 * meanwhile is served by one more.
 */
export function paced(read: () => Promise<unknown>): () => void {
  let isWanted = false
  let isBusy = false
  async function run() {
    isBusy = true
    while (isWanted) {
      isWanted = false
      await read().catch(failure => console.warn('[Bridge] Could not read a change:', failure))
      await new Promise(resolve => setTimeout(resolve, 250))
    }
    isBusy = false
  }
  return () => {
    isWanted = true
    if (!isBusy) void run()
  }
}
