import type { PointerEvent } from 'react'

const placeOf = ({ screenX, screenY }: Pick<MouseEvent, 'screenX' | 'screenY'>) => `${screenX} ${screenY}`

let lastPlace = ''
addEventListener('pointermove', event => void (lastPlace = placeOf(event)))

/** For whatever a pointer's move opens or chooses. */
export const ignoreAtRest = (event: PointerEvent) => {
  if (placeOf(event) === lastPlace) event.preventDefault()
}

/**
 * For the items of a menu. When the keyboard scrolls them, the web view tells those under a resting pointer that it has
 * moved, and they would take the choice away.
 */
export const ignoresRestingPointer = { onPointerMove: ignoreAtRest, onPointerLeave: ignoreAtRest }
