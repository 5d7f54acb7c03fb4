import { holdKeys } from '@/bridge'

const sleep = (ms: number) => new Promise<void>(resolve => setTimeout(resolve, ms))

/** In milliseconds. The window holds keys back as long. */
const longestWait = 2000

interface Step {
  act: () => void
  /** What the step is meant for, while that is on its way. */
  waitsFor: () => Promise<unknown> | undefined
}

/**
 * What somebody does in a pane takes effect in that order, though a step may be meant for a folder or a name that is still on
 * its way. The window holds back the keys that are typed meanwhile, and those that have come all the same wait here. If
 * what they were meant for doesn't come, they are dropped.
 */
export function takingTurns() {
  const steps: Step[] = []
  let isAtWork = false
  let isActing = false
  /** Nothing is waited for twice: on a line that has stopped, every key would hold up the keyboard once more. */
  let awaited: Promise<unknown> | undefined
  const dropAll = () => void (steps.length = 0)

  function act(step: Step) {
    isActing = true
    try {
      step.act()
    } finally {
      isActing = false
    }
  }

  async function work() {
    isAtWork = true
    try {
      while (steps[0]) {
        const first = steps[0].waitsFor()
        if (!first) act(steps.shift()!)
        else if (first === awaited) dropAll()
        else {
          awaited = first
          await Promise.race([first, sleep(longestWait)]).catch(dropAll)
        }
      }
    } finally {
      isAtWork = false
    }
  }

  return {
    inTurn(action: () => void, waitsFor: Step['waitsFor'] = () => undefined) {
      const step = { act: action, waitsFor }
      if (!isAtWork && !waitsFor()) return act(step)
      steps.push(step)
      if (!isAtWork) void holdKeys(work())
    },
    /** For whoever goes on elsewhere with the pointer: what waits wasn't meant for that. */
    goElsewhere: () => isActing || dropAll(),
  }
}
