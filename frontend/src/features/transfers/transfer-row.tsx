import {
  ArrowDown,
  ArrowUp,
  Check,
  ChevronRight,
  CircleAlert,
  Pause,
  Play,
  TriangleAlert,
  X,
} from 'lucide-react'
import type { ReactNode } from 'react'

import { Button, IconButton } from '@/ui/button'
import { classes } from '@/ui/classes'
import { Spinner } from '@/ui/spinner'
import { Tooltip } from '@/ui/tooltip'

import { formatCount, formatSize } from '../sftp/format'
import { act, isReconnecting, offers, turnTo } from './actions'
import { ProgressBar, usePace } from './progress'
import { failedNames, statusText, type Row } from './rows'

export const smallIconButton = 'size-6! rounded-sm'
export const smallButton = 'h-6! rounded-sm px-2! text-sm'

/** A file, a folder, or one of them that the back end hasn't taken yet. */
export function TransferRow({
  row,
  isOpen,
  isCurrent,
  onToggle,
}: {
  row: Row
  isOpen: boolean
  /** Whether this is the current row: the keyboard reaches only the buttons of that one. */
  isCurrent: boolean
  onToggle: () => void
}) {
  const { tally, name, kind } = row
  const pace = usePace(tally)
  const can = offers(row)
  const tabIndex = isCurrent ? 0 : -1
  const Arrow = row.direction === 'upload' ? ArrowUp : ArrowDown
  const isFolder = kind === 'folder'
  const showsBar = isFolder ? tally.running + tally.queued + tally.paused > 0 : tally.running > 0
  const troubles = isFolder && [
    tally.failed > 0 && `${formatCount(tally.failed)} failed: ${failedNames(row)}`,
    tally.conflict > 0 &&
      `${formatCount(tally.conflict)} ${tally.conflict === 1 ? 'exists' : 'exist'} already`,
  ]

  return (
    <div
      className={classes(
        'flex gap-2 py-2 pr-2',
        row.isInner ? 'ml-5 border-l border-foreground/15 pl-7' : 'pl-3',
      )}
    >
      {!row.isInner && (
        <Arrow
          size={16}
          aria-label={row.direction === 'upload' ? 'Upload' : 'Download'}
          className="mt-1 shrink-0 text-muted-foreground"
        />
      )}
      <div className="min-w-0 grow">
        <div className="flex h-6 items-center gap-1">
          <div className="flex min-w-0 grow items-center gap-1" onClick={onToggle}>
            <bdi title={row.destination} className={classes('truncate', !row.isInner && 'font-medium')}>
              {name}
            </bdi>
            {isFolder && tally.files > 0 && (
              <IconButton
                label={isOpen ? 'Hide its files' : 'Show its files'}
                icon={ChevronRight}
                tabIndex={-1}
                className={classes(smallIconButton, isOpen && '*:rotate-90')}
              />
            )}
          </div>
          {tally.conflict > 0 && (
            <Button
              variant="primary"
              tabIndex={tabIndex}
              className={smallButton}
              onClick={() => turnTo(row.jobs)}
            >
              Decide
            </Button>
          )}
          {can.retry && (
            <Button
              tabIndex={tabIndex}
              className={smallButton}
              busy={isReconnecting(row)}
              onClick={() => void act('retry', row)}
            >
              Retry
            </Button>
          )}
          {(can.pause || can.resume) && (
            <IconButton
              label={can.pause ? 'Pause' : 'Resume'}
              icon={can.pause ? Pause : Play}
              tabIndex={tabIndex}
              className={smallIconButton}
              onClick={() => void act(can.pause ? 'pause' : 'resume', row)}
            />
          )}
          {can.cancel && (
            <IconButton
              label="Cancel"
              icon={X}
              tabIndex={tabIndex}
              className={smallIconButton}
              onClick={() => void act('cancel', row)}
            />
          )}
        </div>
        <div className="flex justify-between gap-3 pr-1 text-xs text-muted-foreground tabular-nums">
          <Status row={row} />
          <span className="shrink-0">
            {pace.length > 0 ? pace.join(' · ') : !can.cancel && !can.retry && formatSize(tally.total)}
          </span>
        </div>
        {showsBar && <ProgressBar label={name} tally={tally} className="mt-1.5 mr-1 rounded-full" />}
        {troubles && troubles.some(Boolean) && (
          <Marked
            mark={tally.failed > 0 ? failedMark : conflictMark}
            className="mt-1 text-xs text-foreground"
          >
            {troubles.filter(Boolean).join(', ')}
          </Marked>
        )}
      </div>
    </div>
  )
}

const failedMark = <CircleAlert size={12} className="text-destructive-mark" aria-hidden />
const conflictMark = <TriangleAlert size={12} className="text-warning-mark" aria-hidden />
const doneMark = <Check size={12} className="text-success-mark" aria-hidden />

function Status({ row }: { row: Row }) {
  const { tally, kind } = row
  const text = statusText(row)
  const [request] = row.requests
  if (request?.refusal || (kind === 'file' && tally.failed))
    return (
      <Marked mark={failedMark} className="text-foreground select-text">
        {text}
      </Marked>
    )
  if (request)
    return request.isDir ? <Marked mark={<Spinner size={12} />}>{text}</Marked> : <span>{text}</span>
  if (kind === 'file' && tally.conflict) return <Marked mark={conflictMark}>{text}</Marked>
  if (text.startsWith('Done')) return <Marked mark={doneMark}>{text}</Marked>
  if (!text.startsWith('Paused')) return <span>{text}</span>
  return (
    <Tooltip text="Starts again from the beginning">
      <span>{text}</span>
    </Tooltip>
  )
}

const Marked = ({ mark, className, children }: { mark: ReactNode; className?: string; children: string }) => (
  <span className={classes('flex min-w-0 gap-1', className)}>
    <span className="mt-0.5 shrink-0">{mark}</span>
    <bdi className="wrap-anywhere">{children}</bdi>
  </span>
)
