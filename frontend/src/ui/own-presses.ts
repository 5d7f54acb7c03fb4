import { useRef, type MouseEvent } from 'react'

/**
 * For what appears under somebody's pointer. A press that was meant for what stood there before does nothing, and moves
 * no focus either: the next space that is typed would press the button.
 */
export function useOwnPresses(
  takesPresses: boolean | ((event: MouseEvent) => boolean) = true,
  takesKeys = true,
) {
  const isOwn = useRef(false)
  if (!takesPresses) isOwn.current = false
  const takes = (event: MouseEvent) =>
    typeof takesPresses === 'function' ? takesPresses(event) : takesPresses
  return {
    onMouseDownCapture(event: MouseEvent) {
      // The rest of a double click belongs to where that began.
      if (event.detail < 2) isOwn.current = takes(event)
      if (!isOwn.current) event.preventDefault()
    },
    onClickCapture(event: MouseEvent) {
      const isByKey = event.detail === 0
      if (isByKey ? takesPresses !== false && takesKeys : isOwn.current) return
      event.preventDefault()
      event.stopPropagation()
    },
  }
}
