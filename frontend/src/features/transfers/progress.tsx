import { useRef } from 'react'

import { classes } from '@/ui/classes'

import { formatSize } from '../sftp/format'
import { timeLeft, type Tally } from './rows'
import { SpeedMeter } from './speed'

/**
 * Opening and closing a file takes as long as about this many bytes. By bytes alone, small files would seem to take
 * days.
 */
const costOfFile = 64 * 1024

/** "6.2 MB/s" and "8 s left", as far as they can be told. Measures whenever its component is drawn. */
export function usePace({ running, queued, completed, moved, left, runningDrop }: Tally): string[] {
  const meters = useRef<{ drop: number; bytes: SpeedMeter; work: SpeedMeter }>(undefined)
  if (moved === 0 || left === 0 || running + queued === 0) {
    meters.current = undefined
    return []
  }
  // The speed of one folder's large files says nothing of the next one's small ones.
  if (!meters.current || (runningDrop && runningDrop !== meters.current.drop))
    meters.current = { drop: runningDrop, bytes: new SpeedMeter(), work: new SpeedMeter() }
  const now = performance.now()
  const speed = meters.current.bytes.measure(moved, now)
  const pace = meters.current.work.measure(moved + completed * costOfFile, now)
  if (speed === undefined) return []
  const workLeft = left + queued * costOfFile
  return [`${formatSize(speed)}/s`, ...(pace ? [timeLeft(workLeft / pace)] : [])]
}

export function ProgressBar({
  label,
  tally,
  className,
}: {
  label: string
  tally: Tally
  className?: string
}) {
  const { done, total, completed, files } = tally
  const percent = (100 * (done + completed * costOfFile)) / (total + files * costOfFile)
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuenow={Math.floor(percent)}
      className={classes('h-1 overflow-hidden bg-foreground/15', className)}
    >
      <div className="h-full bg-primary" style={{ width: `${percent}%` }} />
    </div>
  )
}
