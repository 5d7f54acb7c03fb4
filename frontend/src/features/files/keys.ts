import type { KeyboardEvent } from 'react'

import { keysOf } from '../settings/shortcuts'
import type { Browser } from './browser'
import { findTyped, indexOf, type Picking } from './rows'

/** The pressed keys, as in "Alt+Up" and "Ctrl+L". The arrows of the number pad count as arrows, too. */
export function pressedKeys({ key, code, ctrlKey, altKey, shiftKey, metaKey }: KeyboardEvent): string {
  return keysOf({ key, code: key.length > 1 ? key : code, ctrlKey, altKey, shiftKey, metaKey }) ?? ''
}

/** Keeps the event from all other listeners. */
export function take(event: KeyboardEvent) {
  event.preventDefault()
  event.stopPropagation()
}

/** Runs the action of the pressed keys, if there is one, and nobody else gets them then. */
export function handle(event: KeyboardEvent, action: (() => void) | undefined) {
  if (!action) return
  take(event)
  action()
}

/** Keys that are held down do such a thing only once: else one file would be uploaded again and again. */
export const once = ({ repeat }: KeyboardEvent, action: (() => void) | undefined) =>
  repeat && action ? () => {} : action

export const isLetter = ({ key, ctrlKey }: KeyboardEvent) => [...key].length === 1 && !ctrlKey

/** After a pause this long, in ms, the next letter begins a new search for a name. */
const typingPause = 1000

/** The keys that move and select in a list. Typed letters lead to the entry whose name begins with them. */
export function selectionKeys(browser: Browser) {
  let typed = { text: '', word: 0, path: '', time: 0 }
  /** Counts the words, which other keys end. A letter belongs to that in which it was pressed, though it may wait. */
  let word = 0
  /** For whoever was elsewhere meanwhile, such as on a button: the next letter begins another name. */
  const endWord = () => void word++

  /**
   * Gives a function that looks up what the key does. It is called again when the key's turn comes, as the rows can be others
   * by then.
   */
  const press = (event: KeyboardEvent, rowsInSight: number) => {
    if (!isLetter(event) && event.key !== 'Shift') endWord()
    const mine = word
    return () => actionOf(event, rowsInSight, mine)
  }

  function actionOf(event: KeyboardEvent, rowsInSight: number, word: number): (() => void) | undefined {
    const { rows, focused, path } = browser.getState()
    const { key, ctrlKey, shiftKey, altKey, metaKey, timeStamp } = event
    if (altKey || metaKey) return undefined
    const at = indexOf(rows, focused)
    const page = Math.max(1, rowsInSight - 1)
    const ways: Record<string, number> = {
      ArrowDown: at + 1,
      ArrowUp: at - 1,
      PageDown: at + page,
      PageUp: at - page,
      Home: 0,
      End: rows.length - 1,
    }
    const to = ways[key]
    const how: Picking = shiftKey ? 'range' : ctrlKey ? 'focus' : 'only'
    const goesOn = word === typed.word && path === typed.path && timeStamp - typed.time < typingPause
    const before = goesOn ? typed.text : ''

    if (key === ' ' && (ctrlKey || !before)) return () => browser.pick(at, 'toggle')
    if (isLetter(event))
      return () => {
        typed = { text: before + key, word, path, time: timeStamp }
        const found = findTyped(rows, at, typed.text)
        if (found >= 0) browser.pick(found, 'only')
      }
    if (to !== undefined) return () => browser.pick(to, how)
    if (pressedKeys(event) === 'Ctrl+A') return browser.pickAll
    return undefined
  }
  return { press, endWord }
}
