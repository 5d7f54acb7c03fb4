import { flushSync } from 'react-dom'

import { holdKeys } from '@/bridge'

/** In milliseconds. On a far server a new name takes 2 s, and a large folder more. */
const longestWait = 5000

interface Step {
  act: () => unknown
  /** What the step is meant for, while that is on its way. */
  waitsFor: () => Promise<unknown> | undefined
}

/**
 * What somebody does in a pane takes effect in that order, though a step may be meant for a folder or a name that is
 * still on its way. The window holds back the keys that are typed meanwhile, and those that have come all the same wait
 * here. If what they were meant for doesn't come, they are dropped.
 */
export function stepsInTurn() {
  const steps: Step[] = []
  let working: Promise<void> | undefined
  let isActing = false
  /** Nothing is waited for twice: on a line that has stopped, every key would hold up the keyboard once more. */
  let awaited: Promise<unknown> | undefined
  let stopWaiting = () => {}
  const dropAll = () => void (steps.length = 0)

  function act(action: () => unknown) {
    isActing = true
    try {
      return action()
    } finally {
      isActing = false
    }
  }

  /** Whether the next step can be taken. That is so too once somebody has turned away from what was on its way. */
  async function comesInTime(first: Promise<unknown>) {
    if (first === awaited) return false
    awaited = first
    const end = new Promise<boolean>(resolve => {
      stopWaiting = () => {
        awaited = undefined
        resolve(true)
      }
      setTimeout(resolve, longestWait, false)
    })
    const isThere = await Promise.race([first.then(() => true), end]).catch(() => false)
    stopWaiting = () => {}
    return isThere
  }

  async function work() {
    try {
      for (let step; (step = steps[0]);) {
        const first = step.waitsFor()
        if (first) (await comesInTime(first)) || dropAll()
        else {
          steps.shift()
          // It may open a field or a question, which then has the keyboard for the next keys.
          flushSync(() => act(step.act))
        }
      }
    } finally {
      dropAll()
      working = undefined
    }
  }

  return {
    /** False if the action finds at once that there is nothing to do, and says so. While it waits, nobody can know. */
    inTurn(action: () => unknown, waitsFor: Step['waitsFor'] = () => undefined): boolean {
      if (isActing) return action() !== false // a part of the step
      if (!working && !waitsFor()) return act(action) !== false
      steps.push({ act: action, waitsFor })
      void holdKeys((working ??= work()))
      return true
    },
    /**
     * For whoever goes on elsewhere with the pointer: what waits wasn't meant for that, and what they do next needn't wait
     * for what they have turned away from.
     */
    goElsewhere() {
      if (isActing) return
      dropAll()
      stopWaiting()
    },
  }
}
