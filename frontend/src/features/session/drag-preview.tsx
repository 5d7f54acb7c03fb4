import { createPortal } from 'react-dom'

import { classes } from '@/ui/classes'

import { useDrag } from './drag'
import { boxOf, layoutRects } from './pane-geometry'
import { paneTabIds, previewPlacement, rootOf } from './pane-tree'
import type { Tab } from './types'

/**
 * Draws the title beside the pointer, and the gap where the tab would go. It covers the page, so that nothing there
 * reacts to the pointer.
 */
export function DragLayer() {
  const { drag } = useDrag()
  if (!drag) return null
  const { title, x, y, place, becomesWindow } = drag
  return createPortal(
    <div className="fixed inset-0 z-60 cursor-grabbing">
      {place?.on === 'strip' && (
        <div
          data-drop-gap
          style={{ left: place.x - 1 }}
          className="absolute top-2 h-8 w-0.5 rounded-full bg-primary"
        />
      )}
      <div
        data-drag-title
        // Near the right and the lower edge it changes sides, or it would be cut off.
        style={{
          ...(x + 240 < innerWidth ? { left: x + 12 } : { right: innerWidth - x + 12 }),
          ...(y + 70 < innerHeight ? { top: y + 12 } : { bottom: innerHeight - y + 12 }),
        }}
        className="absolute max-w-55 rounded-md border border-border bg-popover px-3 py-1 text-popover-foreground shadow-popover"
      >
        <bdi className="block truncate">{title}</bdi>
        {becomesWindow && <p className="text-sm text-muted-foreground">In a window of its own</p>}
      </div>
    </div>,
    document.body,
  )
}

/** The panes as they will lie after the drop. The real ones stay: each move would resize their terminals. */
export function PlacementPreview({ tab }: { tab: Tab }) {
  const { drag } = useDrag()
  if (drag?.place?.on !== 'panes') return null
  const { dragged, place } = drag
  const root = previewPlacement(rootOf(tab), dragged, place.placement)
  if (!root) return null
  const arriving = 'tab' in dragged ? paneTabIds(dragged.tab) : [dragged.paneTabId]
  return (
    <div data-placement-preview className="absolute inset-0 z-20 bg-background/60">
      {Object.entries(layoutRects(root).panes).map(([id, rect]) => (
        <div key={id} style={boxOf(rect)} className="absolute p-1">
          <div
            className={classes(
              'size-full rounded-md',
              arriving.includes(id)
                ? 'border-2 border-primary! bg-primary/20'
                : 'border border-dashed border-muted-foreground!',
            )}
          />
        </div>
      ))}
    </div>
  )
}
