import { ShieldAlert } from 'lucide-react'
import { useEffect, useRef } from 'react'

import { Button } from '@/ui/button'
import { ErrorLine } from '@/ui/error-line'
import { useDialogState } from '@/ui/use-dialog-state'

import { Group } from '../settings/section'
import { currentRun } from '../sync/engine'
import { useAudits, warningsOf } from './audit-store'
import { runAudits } from './audits'

const calmOutcomes: Record<string, string> = {
  clean: "Your keys are in the server's log, and nobody else's.",
  notChecked:
    'This server keeps no key transparency log. Compare safety numbers with the people in your teams.',
  deferred: 'The log has not answered yet.',
}

export default function AuditSettings() {
  const audits = useAudits()
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true })
  const status = useRef<HTMLDivElement>(null)
  const hasWarnings = warningsOf(audits).length > 0
  // Somebody who comes for the warning sees it at once, also in a small window.
  useEffect(() => {
    if (hasWarnings) status.current?.scrollIntoView({ block: 'center' })
  }, [hasWarnings])
  return (
    <Group title="Key transparency">
      <div className="flex items-start justify-between gap-6">
        <div ref={status} role="status" className="flex min-w-0 flex-col gap-2 self-center wrap-anywhere">
          {warningsOf(audits).map(({ title, detail }) => (
            <div key={title} className="flex gap-2">
              <ShieldAlert size={16} className="mt-0.5 shrink-0 text-destructive-mark" aria-hidden />
              <div>
                <p className="font-medium">{title}</p>
                <p className="text-sm text-muted-foreground select-text">{detail}</p>
              </div>
            </div>
          ))}
          <p className="empty:hidden">{calmOutcomes[audits.last?.outcome ?? 'deferred']}</p>
        </div>
        <Button busy={saving} onClick={() => handleSubmit(() => runAudits(currentRun()))}>
          Check now
        </Button>
      </div>
      {error && <ErrorLine>{error}</ErrorLine>}
    </Group>
  )
}
