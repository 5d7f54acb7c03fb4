import { nextTurn } from '@/bridge'

/** How long a terminal may work before the page draws and hears its user, in ms. */
const longestAlone = 50
/** The same while others wait. */
const longestAmongOthers = 16
/** After less work than this, the next terminal may begin at once. */
const leastWork = 4

export interface Worker {
  /** Goes on with the output for one turn. */
  work(): void
  /** 2 for the terminal that has the keyboard, 1 for others that show, 0 for hidden ones. */
  importance(): number
}

/** The one that has waited longest is the first. */
const waiting: Worker[] = []
let start = 0
let isWorking = false
let isGivingTurns = false
let isFavouring = false

/**
 * All terminals of a page work in its one thread. When much is printed they take turns, and the page draws and hears
 * its user after each.
 */
export const turns = {
  /** Whether a terminal may work now. If not, it has to wait. */
  begin(): boolean {
    if (isWorking) return true
    start = performance.now()
    return !isGivingTurns
  },

  isOver: () => performance.now() - start > (waiting.length > 0 ? longestAmongOthers : longestAlone),

  wait(worker: Worker) {
    waiting.push(worker)
    if (!isGivingTurns) void giveTurns()
  },

  /** For a terminal that has done all its work. */
  end() {
    if (!isGivingTurns && performance.now() - start > leastWork) void giveTurns()
  },
}

async function giveTurns() {
  isGivingTurns = true
  for (await nextTurn(); waiting.length > 0; await nextTurn()) {
    const worker = takeNext()
    start = performance.now()
    isWorking = true
    try {
      worker.work()
    } catch (failure) {
      reportError(failure)
    }
    isWorking = false
  }
  isGivingTurns = false
}

/** Every second turn is for what matters most to the person, the others for whoever has waited longest. */
function takeNext(): Worker {
  isFavouring = !isFavouring
  const importances = waiting.map(worker => worker.importance())
  const place = isFavouring ? importances.indexOf(Math.max(...importances)) : 0
  return waiting.splice(place, 1)[0]!
}
