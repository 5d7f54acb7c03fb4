import { CircleAlert } from 'lucide-react'
import { useMemo } from 'react'

import { classes } from '@/ui/classes'
import { CutText } from '@/ui/cut-text'
import { quietLook } from '@/ui/list-page'
import { TickBox, TickList } from '@/ui/tick-list'

import { addressText } from '../hosts/address'
import type { Row } from './plan'

/** The hosts of a configuration. */
export function HostTicks({
  rows,
  onTick,
  onEnter,
}: {
  rows: readonly Row[]
  onTick: (rows: readonly Row[], isTicked: boolean) => void
  onEnter: () => void
}) {
  const items = useMemo(() => rows.map(row => ({ ...row, id: row.alias })), [rows])
  return (
    <TickList
      label="Hosts to import"
      items={items}
      onTick={onTick}
      onEnter={onEnter}
      render={(row, toggle) => <HostRow row={row} onToggle={toggle} />}
    />
  )
}

function noteOf({ isKnown, otherNameOf, needsCommand, isNeeded, through }: Row): string {
  if (isKnown) return 'already here'
  if (otherNameOf !== undefined) return `another name of ${otherNameOf}`
  if (needsCommand) return "Reached by a command, which velith can't run"
  if (through.length > 0) return `through ${through.join(', ')}`
  return isNeeded ? 'jump host' : ''
}

function HostRow({ row, onToggle }: { row: Row; onToggle: () => void }) {
  return (
    <div className="grid h-full grid-cols-[32px_minmax(0,1fr)_minmax(0,1.7fr)_minmax(0,0.7fr)_minmax(0,2fr)] items-center gap-x-3 pr-2">
      <TickBox label={row.alias} isTicked={row.isTicked} isNeeded={row.isNeeded} onToggle={onToggle} />
      <CutText className="-ml-3 font-medium">{row.alias}</CutText>
      <CutText className={classes(quietLook, 'font-terminal')}>{addressText(row)}</CutText>
      <CutText className={quietLook}>{row.keyName}</CutText>
      <span className="flex min-w-0 items-center gap-1.5">
        {row.warnings.length > 0 && (
          <CircleAlert size={14} className="shrink-0 text-destructive-mark" aria-label="Warning" />
        )}
        <CutText className={quietLook}>{[noteOf(row), ...row.warnings].filter(Boolean).join(' · ')}</CutText>
      </span>
    </div>
  )
}
