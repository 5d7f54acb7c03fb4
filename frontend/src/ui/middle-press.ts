/**
 * The last press of the middle button, by which its paste is told from one by the keyboard. The web view pastes when
 * the button is released, so a key that is pressed before that doesn't clear this.
 */
export let middlePress: MouseEvent | undefined
let isHeld = false

addEventListener(
  'mousedown',
  event => (middlePress = (isHeld = event.button === 1) ? event : undefined),
  true,
)
addEventListener('mouseup', event => (isHeld &&= event.button !== 1), true)
addEventListener('keydown', () => isHeld || (middlePress = undefined), true)
