import { createPortal } from 'react-dom'

import { classes } from '@/ui/classes'
import { surfaceLook } from '@/ui/surface'

import { wayBetween } from './actions'
import type { Browser } from './browser'
import { useDrag } from './drag'
import { FileIcon } from './file-icon'
import { countOf } from '../sftp/format'
import { nameOf } from '../sftp/paths'

/** Follows the pointer while rows of this browser are dragged, and says what a drop would do. */
export function DragLabel({ source }: { source: Browser }) {
  const { drag, target } = useDrag()
  const first = drag?.entries[0]
  if (drag?.source !== source || !first) return null
  const what = drag.entries.length === 1 ? first.name : countOf(drag.entries.length, 'item')
  const there = target?.browser.getState()
  const way = there && wayBetween(source.getState().side, there.side)
  const folder = there && (target?.folder ?? there.wanted ?? there.path)
  const isFarRight = drag.x > innerWidth - 280
  return createPortal(
    <div
      role="status"
      style={{ top: drag.y + 16, ...(isFarRight ? { right: innerWidth - drag.x } : { left: drag.x + 12 }) }}
      className={classes(surfaceLook, 'pointer-events-none fixed flex h-7 max-w-96 items-center gap-2 px-2')}
    >
      <FileIcon entry={first} />
      <span className="truncate">
        {folder ? (
          <>
            {way} <bdi>{what}</bdi> to <bdi>{nameOf(folder)}</bdi>
          </>
        ) : (
          <bdi>{what}</bdi>
        )}
      </span>
    </div>,
    document.body,
  )
}
