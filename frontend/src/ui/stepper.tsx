import { Minus, Plus } from 'lucide-react'

import { IconButton } from './button'
import { classes } from './classes'
import { controlLook, useField } from './field'

/** A small whole number that is stepped through. */
export function Stepper({
  value,
  onChange,
  least,
  most,
  unit,
}: {
  value: number
  onChange: (value: number) => void
  least: number
  most: number
  unit?: string
}) {
  const set = (next: number) => {
    if (next >= least && next <= most) onChange(next)
  }
  const steps: Record<string, number> = {
    ArrowUp: value + 1,
    ArrowDown: value - 1,
    Home: least,
    End: most,
  }
  return (
    <div className={classes(controlLook, 'flex h-8 w-32! items-center')}>
      <IconButton
        label="Less"
        icon={Minus}
        tabIndex={-1}
        disabled={value <= least}
        onClick={() => set(value - 1)}
      />
      <output
        {...useField()}
        role="spinbutton"
        tabIndex={0}
        aria-valuenow={value}
        aria-valuemin={least}
        aria-valuemax={most}
        className="grow rounded-sm text-center tabular-nums"
        onKeyDown={event => {
          const next = steps[event.key]
          if (next === undefined) return
          event.preventDefault()
          set(next)
        }}
      >
        {value} {unit}
      </output>
      <IconButton
        label="More"
        icon={Plus}
        tabIndex={-1}
        disabled={value >= most}
        onClick={() => set(value + 1)}
      />
    </div>
  )
}
