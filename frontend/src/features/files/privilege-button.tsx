import { Shield, ShieldAlert } from 'lucide-react'
import { useStore } from 'zustand'

import { classes } from '@/ui/classes'
import { rootLook } from '@/ui/root-mark'
import { Spinner } from '@/ui/spinner'

import type { FileSession } from '../sftp/store'
import { privilegeCommand, type Pane } from './commands'

/** Shows all the time whether the session acts as root, and switches it. */
export function PrivilegeButton({
  pane,
  session: { info },
  focusList,
}: {
  pane: Pane
  session: FileSession
  focusList: () => void
}) {
  const switching = useStore(pane.browser, state => state.switching)
  const command = privilegeCommand(pane)
  const isRoot = info.privilegeMode === 'elevated'
  const state = !isRoot ? 'Standard' : info.elevatedVia ? `Root via ${info.elevatedVia}` : 'Root'
  const busyText = switching && { elevate: 'Elevating…', drop: 'Dropping root…' }[switching]
  const offer = command ? ` – click to ${isRoot ? 'drop root' : 'elevate'}` : ''
  const Icon = isRoot ? ShieldAlert : Shield
  return (
    <button
      type="button"
      aria-label={isRoot ? 'Elevated' : 'Standard'}
      aria-disabled={!command || switching !== undefined}
      aria-keyshortcuts={command?.shortcut}
      title={busyText ?? state + offer}
      onClick={() => {
        focusList()
        command?.onSelect?.()
      }}
      className={classes(
        'flex h-6 shrink-0 items-center gap-1 rounded-sm px-1.5 text-sm font-medium whitespace-nowrap',
        isRoot ? rootLook : 'text-muted-foreground inset-ring inset-ring-input',
        command && (isRoot ? 'hover:bg-warning/85' : 'hover:bg-accent hover:text-accent-foreground'),
      )}
    >
      {switching ? <Spinner size={14} /> : <Icon size={14} aria-hidden />}
      <span className="hidden @min-[400px]:inline">{busyText ?? state}</span>
      {isRoot && <span className="@min-[400px]:hidden">Root</span>}
    </button>
  )
}
