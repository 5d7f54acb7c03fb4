import { useState } from 'react'

import { comingUpdate, useUpdates, type Phase } from './state'
import { phaseTexts, scheduledText, verdictTexts } from './words'

/** For a screen that has no way on but an update: the button's work, and the line that tells how it goes. */
export function useUpdateNow(reason: string, onFailure: (failure: unknown) => void) {
  const [step, setStep] = useState<Phase | 'none' | 'failed' | 'waiting'>()
  const state = useUpdates()
  const update = comingUpdate(state)

  async function start() {
    setStep('checking')
    try {
      const result = await (await import('./manager')).updateNow(reason, { onPhase: setStep })
      if (result.outcome === 'failed') throw result.error
      setStep(
        result.outcome === 'none' ? 'none' : useUpdates.getState().waitsUntil ? 'waiting' : 'installing',
      )
    } catch (failure) {
      onFailure(failure)
      setStep('failed')
    }
  }

  const texts = {
    ...phaseTexts,
    none: 'No newer version is available yet. Please try again later.',
    failed: verdictTexts['not installed'],
    waiting: update && scheduledText(update, state.waitsUntil),
  }
  return {
    /** Not for a copy that can't replace itself. */
    isPossible: state.bundleType === 'program',
    start: () => void start(),
    isBusy: step !== undefined && step in phaseTexts,
    status: step && texts[step],
  }
}
