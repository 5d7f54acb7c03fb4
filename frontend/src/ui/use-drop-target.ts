import { useState, type DragEvent } from 'react'

/** For a place that takes what is dragged inside the page. It carries `data-drop` while that is above it. */
export function useDropTarget(accepts: () => boolean, onDrop: () => void) {
  const [isOver, setOver] = useState(false)
  const offer = (event: DragEvent) => {
    if (!accepts()) return
    event.preventDefault()
    setOver(true)
  }
  return {
    'data-drop': isOver || undefined,
    onDragEnter: offer,
    onDragOver: offer,
    onDragLeave: () => setOver(false),
    onDrop: (event: DragEvent) => {
      event.preventDefault()
      setOver(false)
      if (accepts()) onDrop()
    },
  }
}

export const dropLook = 'data-drop:inset-ring-2 data-drop:inset-ring-primary'
