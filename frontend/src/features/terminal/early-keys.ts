import { useEffect, useLayoutEffect, useRef, type KeyboardEvent as ReactKeyboardEvent } from 'react'

import { useLogins } from '../connecting/logins'
import { isTypedAstray } from '../prompts/quiet-keys'
import type { Tab } from '../session/types'
import type { TerminalScreen } from './screen'

/**
 * The text is what the key sends. Without one, nothing can take the key, and what waits before it or is typed right after it
 * is dropped too.
 */
type Key = [time: number, text: string | undefined]

const isModifier = ({ key }: { key: string }) => /^(Alt|Caps|Control|Meta|Num|Shift)/.test(key)

/**
 * What a key sends to a shell. Nothing for one that only the terminal itself can translate. In the middle of a command Tab
 * completes a name, and else it leads to the next button.
 */
function textOf(
  { key, ctrlKey, altKey, metaKey, shiftKey }: ReactKeyboardEvent,
  isInCommand: boolean,
): string | undefined {
  if (ctrlKey || altKey || metaKey) return undefined
  if (key === 'Tab') return isInCommand && !shiftKey ? '\t' : undefined
  return key.length === 1 ? key : { Enter: '\r', Backspace: '\x7f' }[key]
}

function give({ input }: TerminalScreen, [time, text]: Key) {
  if (text === undefined) input.missKey(time)
  else input.take(text, time)
}

/**
 * Somebody can type before the session has its screen, or while that doesn't show yet. What comes before a sign-in card
 * isn't for the session after it. Returns the props of the element that has the keyboard until then.
 */
export function useEarlyKeys(tab: Tab, screen: TerminalScreen | undefined, isFocused: boolean) {
  const isAsked = useLogins(({ asked }) => tab.id in asked)
  const early = useRef<Key[]>([])
  const coming = screen?.hasEnded ? undefined : screen
  useLayoutEffect(() => {
    for (const key of early.current.splice(0)) if (coming) give(coming, key)
  }, [coming, isAsked])
  const takeKey = (text?: string) => {
    const canCome = tab.status === 'connecting' || tab.status === 'connected'
    if (!canCome || isAsked) return
    if (coming) give(coming, [performance.now(), text])
    else early.current.push([performance.now(), text])
  }
  const hasTyped = useRef(false)
  useEffect(() => void (hasTyped.current = false), [tab.status, isAsked])
  const stages = useRef<HTMLDivElement>(null)
  // A question can have the keyboard, and go by itself in the middle of a command: once a security key was touched.
  useEffect(() => {
    if (!isFocused) return
    const note = (event: KeyboardEvent) =>
      isTypedAstray(event) && !stages.current!.contains(event.target as Node) && takeKey()
    addEventListener('keydown', note, { capture: true })
    return () => removeEventListener('keydown', note, { capture: true })
  }, [isFocused, isAsked, tab.status, coming])
  const onKeyDown = (event: ReactKeyboardEvent) => {
    if (tab.status !== 'connecting' || isAsked || isModifier(event)) return
    const text = event.target instanceof HTMLButtonElement ? undefined : textOf(event, hasTyped.current)
    if (text) event.preventDefault()
    if (event.key.length === 1 && text) hasTyped.current = true
    takeKey(text)
  }
  return { ref: stages, onKeyDown }
}
