/**
 * Makes a function that reads data again after an event says that it has changed. There is one reading at a time, and
 * at most four a second. All calls that come during a reading are answered by a single further one.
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
