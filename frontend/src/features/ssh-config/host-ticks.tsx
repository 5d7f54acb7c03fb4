import { CircleAlert } from 'lucide-react'
import { useMemo, type KeyboardEvent } from 'react'

import { CheckMark } from '@/ui/checkbox'
import { classes } from '@/ui/classes'
import { CutText } from '@/ui/cut-text'
import { quietLook } from '@/ui/list-page'
import { RecordList } from '@/ui/record-list'
import { useSelection } from '@/ui/use-selection'

import { addressText } from '../hosts/address'
import type { Row } from './plan'

/** The hosts of a configuration. The space bar ticks the selected ones. */
export function HostTicks({
  rows,
  onTick,
  onEnter,
}: {
  rows: readonly Row[]
  onTick: (rows: readonly Row[], isTicked: boolean) => void
  onEnter: () => void
}) {
  const items = useMemo(() => rows.map(row => ({ ...row, key: row.alias })), [rows])
  const { active, keys, chosen, select } = useSelection(items)
  const toggle = (rows: readonly Row[]) => onTick(rows, !rows.every(({ isTicked }) => isTicked))
  const keyDown = (event: KeyboardEvent) => {
    if (event.key === ' ') toggle(chosen)
    else if (event.key === 'Enter') onEnter()
    else return
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <div
      className="-ml-2 flex min-h-20 flex-col"
      style={{ height: Math.min(rows.length, 8.5) * 40 + 8 }}
      onKeyDownCapture={keyDown}
    >
      <RecordList
        label="Hosts to import"
        items={items}
        keyOf={({ key }) => key}
        render={row => <HostRow row={row} onToggle={() => toggle([row])} />}
        active={active?.key ?? null}
        selected={keys}
        onSelect={select}
        onOpen={row => toggle([row])}
      />
    </div>
  )
}

function noteOf({ isKnown, needsCommand, isNeeded, through }: Row): string {
  if (isKnown) return 'already here'
  if (needsCommand) return "Reached by a command, which velith can't run"
  if (through.length > 0) return `through ${through.join(', ')}`
  return isNeeded ? 'jump host' : ''
}

function HostRow({ row, onToggle }: { row: Row; onToggle: () => void }) {
  return (
    <div className="grid h-full grid-cols-[32px_minmax(0,1fr)_minmax(0,1.7fr)_minmax(0,0.7fr)_minmax(0,2fr)] items-center gap-x-3 pr-2">
      <span
        role="checkbox"
        aria-label={row.alias}
        aria-checked={row.isTicked}
        aria-disabled={row.isNeeded}
        className="grid h-full place-items-center"
        onClick={onToggle}
        onDoubleClick={event => event.stopPropagation()}
      >
        <CheckMark checked={row.isTicked} disabled={row.isNeeded} />
      </span>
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
