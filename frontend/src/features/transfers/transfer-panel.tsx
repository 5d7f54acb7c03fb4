import { ChevronDown, ChevronUp, Pause, Play, RotateCw, X } from 'lucide-react'
import { useEffect, useLayoutEffect, useRef, useState, type RefObject } from 'react'

import { Button, IconButton } from '@/ui/button'
import { classes } from '@/ui/classes'
import { useMedia } from '@/ui/use-media'

import { countOf, formatCount } from '../sftp/format'
import { act, clearFinished, everything, offers } from './actions'
import { usePanel } from './clearance'
import { ledger, useRevision } from './ledger'
import { ProgressBar, usePace } from './progress'
import { rowsOf, tallyOf, type Row } from './rows'
import { watchTransfers } from './store'
import { TransferList } from './transfer-list'
import { smallButton, smallIconButton } from './transfer-row'

const actionsForAll = [
  { action: 'pause', label: 'Pause all', icon: Pause },
  { action: 'resume', label: 'Resume all', icon: Play },
  { action: 'cancel', label: 'Cancel all', icon: X },
  { action: 'retry', label: 'Retry all', icon: RotateCw },
] as const

/** How long the panel stays at least after the last transfer, so that one sees that all is done. */
const restBeforeGoing = 4000

/**
 * The panel comes with the first transfer, and stays folded or open as the person leaves it. Once all transfers have
 * succeeded, it hides until the person is back at the files, if it covers other work. It folds itself over other work,
 * such as a terminal's prompt, and in a low window, where it would cover most of the files.
 */
export function TransferPanel({ coversWork }: { coversWork: boolean }) {
  const [choice, setChoice] = useState<'folded' | 'open'>()
  const panel = useRef<HTMLElement>(null)
  useEffect(watchTransfers, [])
  useRevision()
  const rows = rowsOf(ledger.jobs.values(), ledger.batches, ledger.requests.values())
  const allWentWell =
    ledger.requests.size === 0 && [...ledger.jobs.values()].every(job => job.status === 'completed')
  const isLow = useMedia('(max-height: 600px)')

  // Transfers that had ended before the panel came count as seen: the page was loaded again, or a tab has come from
  // another window.
  const [wasSeen, setSeen] = useState(true)
  useEffect(() => {
    if (!allWentWell) setSeen(false)
    if (!allWentWell || wasSeen || choice === 'open') return
    const isInUse = () => panel.current?.matches(':hover') || panel.current?.contains(document.activeElement)
    const timer = setInterval(() => isInUse() || setSeen(true), restBeforeGoing)
    return () => clearInterval(timer)
  }, [allWentWell, wasSeen, choice])

  // A panel that was unfolded over other work stays open until the person goes on with that.
  useLayoutEffect(() => {
    const goOn = () => setChoice(choice => (choice === 'open' ? undefined : choice))
    goOn()
    if (!coversWork) return
    const press = ({ target }: Event) => panel.current?.contains(target as Node) || goOn()
    for (const type of ['pointerdown', 'keydown']) addEventListener(type, press, true)
    return () => {
      for (const type of ['pointerdown', 'keydown']) removeEventListener(type, press, true)
    }
  }, [coversWork])

  const isOver = allWentWell && wasSeen
  if (rows.length === 0 || (coversWork && isOver)) return null
  const isFolded = choice ? choice === 'folded' : coversWork || (isLow && isOver)
  return (
    <Panel panel={panel} rows={rows} isFolded={isFolded} onFold={is => setChoice(is ? 'folded' : 'open')} />
  )
}

function Panel({
  panel,
  rows,
  isFolded,
  onFold,
}: {
  panel: RefObject<HTMLElement | null>
  rows: Row[]
  isFolded: boolean
  onFold: (is: boolean) => void
}) {
  const [openFolders, setOpenFolders] = useState<ReadonlySet<string>>(new Set())
  useOwnFocus(panel)
  useLayoutEffect(() => {
    usePanel.setState({ panel: panel.current })
    return () => usePanel.setState({ panel: null })
  }, [])
  const all = everything()
  const can = offers(all)
  const tally = tallyOf(all.jobs)
  const pace = usePace(tally)
  const failed = tally.failed + all.requests.filter(({ refusal }) => refusal).length
  const canClear = failed + tally.completed + tally.cancelled > 0 || rows.some(row => !offers(row).cancel)
  const summary = [
    failed > 0 && `${formatCount(failed)} failed`,
    tally.conflict > 0 && `${formatCount(tally.conflict)} to decide`,
    ...pace,
    !can.pause && can.resume && 'Paused',
    !can.cancel && failed === 0 && (tally.cancelled > 0 ? 'Ended' : 'All done'),
  ]

  return (
    <section
      ref={panel}
      aria-label="Transfers"
      data-toast-avoid
      // A press on one of its buttons leaves the keyboard where it is.
      onMouseDown={event => (event.target as Element).closest('.select-text') || event.preventDefault()}
      className="fixed right-3 bottom-13 z-30 flex max-h-[min(420px,45vh,100vh-340px)] w-90 flex-col overflow-hidden rounded-lg border border-foreground/10 bg-popover text-popover-foreground shadow-popover"
    >
      <header className="flex h-9 shrink-0 items-center gap-1 pr-2 pl-3">
        <div className="flex min-w-0 grow items-baseline gap-2" onClick={() => onFold(!isFolded)}>
          <h2 className="shrink-0 font-semibold">{countOf(rows.length, 'transfer')}</h2>
          <span className="truncate text-sm text-muted-foreground tabular-nums">
            {summary.filter(Boolean).join(' · ')}
          </span>
        </div>
        <IconButton
          label={isFolded ? 'Show transfers' : 'Fold transfers'}
          icon={isFolded ? ChevronUp : ChevronDown}
          aria-expanded={!isFolded}
          className={smallIconButton}
          onClick={() => onFold(!isFolded)}
        />
      </header>
      {isFolded ? (
        tally.running + tally.queued > 0 && (
          <ProgressBar label="All transfers" tally={tally} className="absolute inset-x-0 bottom-0" />
        )
      ) : (
        <>
          <TransferList
            rows={rows}
            openFolders={openFolders}
            onToggle={key => setOpenFolders(openFolders.symmetricDifference(new Set([key])))}
          />
          <footer className="flex h-8 shrink-0 items-center gap-1 border-t border-foreground/10 px-2">
            {(can.cancel || can.retry) && <span className="px-1 text-sm text-muted-foreground">All</span>}
            {actionsForAll.map(
              ({ action, label, icon }) =>
                can[action] && (
                  <IconButton
                    key={action}
                    label={label}
                    icon={icon}
                    className={smallIconButton}
                    onClick={() => void act(action, everything())}
                  />
                ),
            )}
            <Button
              variant="ghost"
              disabled={!canClear}
              className={classes(smallButton, 'ml-auto')}
              onClick={() => void clearFinished()}
            >
              {failed > 0 ? `Clear, ${formatCount(failed)} failed` : 'Clear'}
            </Button>
          </footer>
        </>
      )}
    </section>
  )
}

/**
 * F6 leads into the panel, as Tab goes from side to side in the files. F6 and Escape lead back. Buttons come and go
 * with the status of transfers, and the focus must not go with them.
 */
function useOwnFocus(panel: RefObject<HTMLElement | null>) {
  const cameFrom = useRef<Element>(null)
  const hasFocus = () => panel.current?.contains(document.activeElement) === true
  const enter = () =>
    (
      panel.current?.querySelector<HTMLElement>('[role=tree]') ?? panel.current?.querySelector('button')
    )?.focus()
  const leave = () => cameFrom.current instanceof HTMLElement && cameFrom.current.focus()

  const hadFocus = hasFocus()
  useLayoutEffect(() => {
    if (hadFocus && (!hasFocus() || document.activeElement?.matches(':disabled'))) enter()
  })
  useLayoutEffect(() => {
    const press = ({ key, target }: KeyboardEvent) => {
      if (hasFocus()) return void (['F6', 'Escape'].includes(key) && leave())
      if (key !== 'F6' || (target as Element).closest('.xterm, [role=dialog], [role=alertdialog]')) return
      cameFrom.current = document.activeElement
      enter()
    }
    addEventListener('keydown', press)
    return () => {
      removeEventListener('keydown', press)
      if (hasFocus()) queueMicrotask(leave)
    }
  }, [])
}
