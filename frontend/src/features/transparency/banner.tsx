import { ShieldAlert } from 'lucide-react'

import { Button } from '@/ui/button'

import { openSettingsAt } from '../settings/dialog-store'
import { useAudits, warningsOf } from './audit-store'

/** The warnings of the audits. They stand above every page until another audit clears them. */
export function AuditBanner() {
  return warningsOf(useAudits()).map(({ title }) => (
    <div
      key={title}
      role="alert"
      className="flex shrink-0 items-center gap-2 border-b border-destructive bg-muted py-1.5 pr-2 pl-4"
    >
      <ShieldAlert size={16} className="shrink-0 text-destructive-mark" aria-hidden />
      <p className="min-w-0 grow font-medium wrap-anywhere">{title}</p>
      <Button onClick={() => openSettingsAt('security')}>Details</Button>
    </div>
  ))
}
