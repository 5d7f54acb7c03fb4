import { useEffect, useRef, useState } from 'react'

import { isInMenu } from '@/ui/focus'

/** Somebody who types into a terminal or a field stops for longer only to look at the window. */
const whileTyping = 2000
/** Whoever types without looking pauses for less than this between two keys, in ms. */
export const pause = 500

export const takesText = (target: EventTarget | null) =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'))

const isText = ({ key, ctrlKey, altKey, metaKey }: KeyboardEvent) =>
  key.length === 1 && key !== ' ' && !ctrlKey && !altKey && !metaKey

/** Whether somebody types where no text can be entered: they mean the terminal, and don't see that it has no focus. */
export const isTypedAstray = (event: KeyboardEvent) =>
  isText(event) && !takesText(event.target) && !isInMenu()

/**
 * True once no key has been pressed for a moment: keys that come later are meant for what has appeared. False again when
 * somebody types text where none can be entered: they haven't noticed that the focus has moved, and mean the terminal.
 * True from the start for what somebody expects.
 */
export function useQuietKeys(isExpected = false): boolean {
  const [isQuiet, setQuiet] = useState(isExpected)
  const isTyping = useRef(false)
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const wait = () => {
      clearTimeout(timer)
      isTyping.current ||= takesText(document.activeElement)
      timer = setTimeout(() => setQuiet(true), isTyping.current ? whileTyping : pause)
    }
    const doubt = (event: KeyboardEvent) => {
      if (!isTypedAstray(event)) return
      isTyping.current = true
      setQuiet(false)
    }
    const onKey = isQuiet ? doubt : wait
    if (!isQuiet) wait()
    addEventListener('keydown', onKey, { capture: true })
    return () => {
      clearTimeout(timer)
      removeEventListener('keydown', onKey, { capture: true })
    }
  }, [isQuiet])
  return isQuiet
}

/**
 * For a dialog that somebody may not expect: it takes the keys once they have paused, and `focus` gives it the keyboard
 * then, if it `isReadable` by now. Whoever clicks into a field means its keys for the dialog, however soon they come.
 */
export function useDialogKeys(focus: () => void, isExpected = false, isReadable = true) {
  const isQuiet = useQuietKeys(isExpected)
  const [isEntered, setEntered] = useState(false)
  useEffect(() => {
    if (isQuiet && isReadable) focus()
  }, [isQuiet, isReadable])
  return { takesKeys: isQuiet || isEntered, onFocus: () => setEntered(true) }
}
