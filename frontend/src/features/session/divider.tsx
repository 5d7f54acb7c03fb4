import { useRef, type KeyboardEvent, type PointerEvent } from 'react'

import { classes } from '@/ui/classes'

import { boxOf, type SplitRect } from './pane-geometry'
import { clampRatio } from './pane-tree'

const step = 0.02

/** The line between the two parts of a split. It moves by the pointer and by the arrow keys. */
export function Divider({
  rect,
  onMove,
  onDrop,
}: {
  rect: SplitRect
  onMove: (ratio: number) => void
  onDrop: (ratio: number) => void
}) {
  const isRow = rect.orientation === 'row'
  // Kept here, because the last move may not be drawn yet when the button comes up.
  const moved = useRef<number>(undefined)
  const follow = ({ currentTarget: line, pointerId, clientX, clientY }: PointerEvent<HTMLElement>) => {
    if (!line.hasPointerCapture(pointerId)) return
    const split = line.parentElement!.getBoundingClientRect()
    moved.current = clampRatio(
      isRow ? (clientX - split.left) / split.width : (clientY - split.top) / split.height,
    )
    onMove(moved.current)
  }
  const letGo = () => {
    if (moved.current !== undefined) onDrop(moved.current)
    moved.current = undefined
  }
  const keyDown = ({ key }: KeyboardEvent) => {
    const [less, more] = isRow ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown']
    if (key === less || key === more) onDrop(clampRatio(rect.ratio + (key === more ? step : -step)))
  }
  return (
    <div style={boxOf(rect)} className="pointer-events-none absolute z-10">
      <div
        role="separator"
        tabIndex={0}
        aria-label="Divider"
        aria-orientation={isRow ? 'vertical' : 'horizontal'}
        aria-valuenow={Math.round(rect.ratio * 100)}
        style={{ [isRow ? 'left' : 'top']: `${rect.ratio * 100}%` }}
        // The keyboard stays with the terminal.
        onMouseDown={event => event.preventDefault()}
        onPointerDown={event => event.currentTarget.setPointerCapture(event.pointerId)}
        onPointerMove={follow}
        onLostPointerCapture={letGo}
        onKeyDown={keyDown}
        className={classes(
          'group/divider pointer-events-auto absolute -outline-offset-2',
          isRow
            ? '-ml-1 h-full w-2 cursor-col-resize pl-[3px]'
            : '-mt-1 h-2 w-full cursor-row-resize pt-[3px]',
        )}
      >
        <div
          className={classes(
            'bg-border group-hover/divider:bg-primary',
            isRow ? 'h-full w-px' : 'h-px w-full',
          )}
        />
      </div>
    </div>
  )
}
