import type { DragEvent } from 'react'

import { classes } from './classes'
import { surfaceLook } from './surface'

/**
 * Shows what is dragged on a small label below the pointer. The web view would show the whole element under the pointer,
 * where it covers the name of whatever it is to be dropped on.
 */
export function showDragLabel({ dataTransfer }: DragEvent, text: string) {
  const label = document.createElement('div')
  label.className = classes(surfaceLook, 'fixed bottom-full max-w-96 truncate px-2 py-1')
  label.textContent = text
  document.body.append(label)
  dataTransfer.setDragImage(label, -12, -28)
  setTimeout(() => label.remove()) // the web view draws its picture once this event has been handled
}
