import { flushSync } from 'react-dom'

import { holdKeys } from '@/bridge'

/** In milliseconds. On a far server a new name takes 2 s, and a large folder more. */
const longestWait = 5000

interface Step {
  act: () => unknown
  /** What the step is meant for, while that is on its way. */
  waitsFor: () => Promise<unknown> | undefined
  /**
   * Called if the step is dropped. Only what must not get lost without a word has this, such as an upload. It waits on when
   * keys no longer do, and holds none of them up then.
   */
  onDrop?: () => void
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
  /** Settles when somebody turns away from what is on its way. */
  let turning = Promise.withResolvers<'turned away'>()
  const dropAll = () => steps.splice(0).forEach(({ onDrop }) => onDrop?.())

  function act(action: () => unknown) {
    isActing = true
    try {
      return action()
    } finally {
      isActing = false
    }
  }

  /** Fails if that can't come. */
  const endOf = (first: Promise<unknown>) =>
    Promise.race([first.then(() => 'there' as const), turning.promise])

  async function isTooLate(first: Promise<unknown>) {
    if (first === awaited) return true
    awaited = first
    const limit = new Promise<'late'>(resolve => setTimeout(resolve, longestWait, 'late'))
    const end = await Promise.race([endOf(first), limit]).catch(() => 'late')
    if (end === 'turned away') awaited = undefined
    return end === 'late'
  }

  const waitOn = ({ act, onDrop }: Step, first: Promise<unknown>) =>
    void endOf(first).then(end => (end === 'there' ? act() : onDrop?.()), onDrop)

  async function work() {
    try {
      for (let step; (step = steps[0]);) {
        const first = step.waitsFor()
        if (!first) {
          steps.shift()
          // It may open a field or a question, which then has the keyboard for the next keys.
          flushSync(() => act(step.act))
        } else if (await isTooLate(first)) {
          // Keys that wait are dropped, and what is sent to the pane waits on. But a key that waits for nothing may have been to
          // lead elsewhere, such as Alt+Left: it is dropped with all behind it.
          while (steps[0]?.waitsFor()) {
            const step = steps.shift()!
            if (step.onDrop) waitOn(step, first)
          }
          dropAll()
        }
      }
    } finally {
      dropAll()
      working = undefined
    }
  }

  return {
    /** False if the action finds at once that there is nothing to do, and says so. While it waits, nobody can know. */
    inTurn(
      action: Step['act'],
      waitsFor: Step['waitsFor'] = () => undefined,
      onDrop?: Step['onDrop'],
    ): boolean {
      if (isActing) return action() !== false // a part of the step
      if (!working && !waitsFor()) return act(action) !== false
      steps.push({ act: action, waitsFor, onDrop })
      void holdKeys((working ??= work()))
      return true
    },
    /**
     * What waits wasn't meant for the place to which somebody goes on with the pointer. Nor does what they do there wait
     * for what they have turned away from.
     */
    goElsewhere() {
      turning.resolve('turned away')
      turning = Promise.withResolvers()
      if (!isActing) dropAll()
    },
  }
}
