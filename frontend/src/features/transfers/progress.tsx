import { useRef } from 'react'

import { classes } from '@/ui/classes'

import { formatSize } from '../files/format'
import { timeLeft, type Tally } from './rows'
import { SpeedMeter } from './speed'

/** "6.2 MB/s" and "8 s left", as far as they can be told. Measures whenever its component is drawn. */
export function usePace({ running, queued, moved, left }: Tally): string[] {
  const meter = useRef<SpeedMeter>(undefined)
  const isUnderWay = moved > 0 && left > 0 && running + queued > 0
  meter.current = isUnderWay ? (meter.current ?? new SpeedMeter()) : undefined
  const speed = meter.current?.measure(moved, performance.now())
  if (speed === undefined) return []
  return speed < 1 ? ['0 B/s'] : [`${formatSize(speed)}/s`, timeLeft(left / speed)]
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
  const percent = 100 * (tally.total > 0 ? tally.done / tally.total : tally.completed / tally.files)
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
