import { Button } from '@/ui/button'

import { comingUpdate, readyVersion, useUpdates } from './state'
import { phaseTexts, readyText, scheduledText, verdictTexts } from './words'

/** Stands below the sign-in screens, so that a version that can't open the vault can still be updated. */
export function UpdateNotice() {
  const state = useUpdates()
  const update = comingUpdate(state)
  if (!update || state.bundleType !== 'program' || update.installMode === 'on_quit') return null
  if (!update.installScheduled && !readyVersion(state)) return null
  const { phase, verdict, waitsUntil } = state
  let text = readyText(update.targetVersion)
  if (waitsUntil) text = scheduledText(update, waitsUntil)
  if (verdict && verdict !== 'up to date') text = verdictTexts[verdict]
  return (
    <div className="mt-6 flex items-center justify-between gap-3 rounded-md border border-border bg-card p-3">
      <p role="status">{phase ? phaseTexts[phase] : text}</p>
      <Button
        className="shrink-0"
        busy={phase !== undefined}
        onClick={() => void import('./manager').then(manager => manager.scheduleInstall('now'))}
      >
        Restart and update
      </Button>
    </div>
  )
}
