import { AppWindow, CircleAlert, PackageOpen } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/react/shallow'

import { Button } from '@/ui/button'
import { Spinner } from '@/ui/spinner'

import { copiesOf, useCopies } from '../programs/copies'
import { countOf, formatCount } from '../sftp/format'
import { extract } from './archives'
import type { Work } from './browser'
import { transferCommand, type Pane } from './commands'
import { selectedRows } from './rows'

/** What the pane holds or is working on, and its main action. */
export function PaneFoot({ pane, focusList }: { pane: Pane; focusList: () => void }) {
  const { browser, ask } = pane
  const { side, rows, selected, path, failure, archive, work } = useStore(browser)
  // Draws the button again when the other side enters or leaves an archive, which takes no files.
  useStore(pane.other ?? browser, state => state.archive)
  const count = useMemo(() => selectedRows(rows, selected).length, [rows, selected])
  const action = archive
    ? { label: 'Extract', icon: PackageOpen, onSelect: () => void extract(browser, [archive]) }
    : transferCommand(pane)
  return (
    <footer data-toast-avoid className="flex h-10 shrink-0 items-center gap-2 border-t border-border px-3">
      {work[0] ? (
        <Working work={work[0]} others={work.length - 1} />
      ) : (
        <span role="status" className="grow truncate text-sm text-muted-foreground tabular-nums">
          {path && !failure && `${archive ? 'In an archive, ' : ''}${countOf(rows.length, 'item')}`}
          {count > 0 && `, ${formatCount(count)} selected`}
        </span>
      )}
      {side.sessionId && <CopiesButton sessionId={side.sessionId} onClick={() => ask({ kind: 'copies' })} />}
      {action && (
        <Button
          icon={action.icon}
          className="h-7!"
          title={action.shortcut}
          disabled={action.disabled || rows.length === 0}
          onClick={() => {
            focusList()
            action.onSelect?.()
          }}
        >
          {action.label}
        </Button>
      )}
    </footer>
  )
}

function Working({ work: { label, since }, others }: { work: Work; others: number }) {
  const [now, setNow] = useState(performance.now())
  useEffect(() => {
    const timer = setInterval(() => setNow(performance.now()), 1000)
    return () => clearInterval(timer)
  }, [])
  const seconds = Math.max(0, Math.round((now - since) / 1000))
  return (
    <span className="flex min-w-0 grow items-center gap-2 text-sm">
      <Spinner size={14} />
      <span role="status" className="truncate">
        <bdi>{label}</bdi>
        {others > 0 && ` and ${formatCount(others)} more`}
      </span>
      <span role="timer" className="shrink-0 text-muted-foreground tabular-nums">
        {Math.floor(seconds / 60)}:{String(seconds % 60).padStart(2, '0')}
      </span>
    </span>
  )
}

function CopiesButton({ sessionId, onClick }: { sessionId: string; onClick: () => void }) {
  const states = useCopies(useShallow(() => copiesOf(sessionId).map(({ save }) => save?.state)))
  if (states.length === 0) return null
  const hasFailed = states.includes('failed')
  return (
    <Button variant="ghost" className="h-7! gap-1.5! px-2! text-sm font-normal!" onClick={onClick}>
      {hasFailed ? (
        <CircleAlert size={14} className="text-destructive-mark" aria-label="A save is not on the server" />
      ) : states.includes('uploading') ? (
        <Spinner size={14} />
      ) : (
        <AppWindow size={14} aria-hidden />
      )}
      <span>
        {formatCount(states.length)} open
        <span className="sr-only @min-[440px]:not-sr-only"> in other programs</span>
      </span>
    </Button>
  )
}
