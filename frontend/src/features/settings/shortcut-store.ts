import { useEffect, useRef } from 'react'
import { create } from 'zustand'

import { callCommand, emitEvent, isMainWindow, listenEvent } from '@/bridge'
import { dropKeysBehindDialog, isDialogOpen } from '@/ui/focus'
import { settingsUnread } from '@/ui/notices'

import { tellUnsaved } from './dialog-store'
import { useKeyboardLayout } from './keyboard-layout'
import { actions, familyOf, keysOf, shortcuts, type Action } from './shortcuts'

/** Gets the key without its modifiers: "3" for Alt+3. With the answer `false`, the press goes to what has the focus. */
type Handler = (key: string) => unknown
type Handlers = Partial<Record<Action, Handler>>

const store = 'shortcuts.local.json'

export const useShortcutStore = create<{
  /** The keys of the actions for which somebody chose other than the default ones. */
  changed: Partial<Record<Action, string>>
  /** While an action has no handler, its keys go to whatever has the focus. */
  handlers: Handlers
}>(() => ({ changed: {}, handlers: {} }))

export const keysFor = (action: Action) =>
  useShortcutStore.getState().changed[action] ?? shortcuts[action].keys

/** The keys as they are shown, for tooltips and menus. */
export function useKeys(action: Action): string {
  const keys = useShortcutStore(({ changed }) => changed[action] ?? shortcuts[action].keys)
  const layout = useKeyboardLayout(({ layout }) => layout)
  return keys.replace(/[^+]+$/, key => layout?.[key] ?? key)
}

let loading: Promise<void> | undefined

/** Reads the changed shortcuts, now and whenever another window has changed one. */
export function loadShortcuts(): Promise<void> {
  return (loading ??= listenEvent('settings-shortcuts-changed', read)
    .then(read)
    .catch(failure => {
      console.error('[Shortcuts] Failed to load:', failure)
      if (isMainWindow()) settingsUnread('shortcuts', failure)
    }))
}

async function read() {
  const entries = new Map(await callCommand('plugin:store|entries', { store }))
  const changed: Partial<Record<Action, string>> = {}
  for (const action of actions) {
    const keys = entries.get(action)
    if (typeof keys === 'string') changed[action] = keys
  }
  useShortcutStore.setState({ changed })
}

/** Only keys that differ from the default ones are stored. */
export async function changeShortcut(action: Action, keys: string) {
  const { [action]: _, ...others } = useShortcutStore.getState().changed
  const isChanged = keys !== shortcuts[action].keys
  useShortcutStore.setState({ changed: isChanged ? { ...others, [action]: keys } : others })
  try {
    if (isChanged) await callCommand('plugin:store|set', { store, key: action, value: keys })
    else await callCommand('plugin:store|delete', { store, key: action })
    await emitEvent('settings-shortcuts-changed', null)
  } catch (failure) {
    tellUnsaved(failure)
  }
}

/** The action that these keys stand for. */
export const actionOf = (keys: string): Action | undefined =>
  actions.find(action => [keys, familyOf(keys)].includes(keysFor(action)))

/** Gives actions their meaning while the component is shown. */
export function useShortcuts(handlers: Handlers) {
  const latest = useRef(handlers)
  latest.current = handlers
  const names = Object.keys(handlers).join()
  useEffect(() => {
    if (!names) return
    const own = Object.fromEntries(
      (names.split(',') as Action[]).map(action => [action, (key: string) => latest.current[action]?.(key)]),
    )
    useShortcutStore.setState(({ handlers }) => ({ handlers: { ...handlers, ...own } }))
    return () =>
      useShortcutStore.setState(({ handlers }) => ({
        handlers: Object.fromEntries(
          Object.entries(handlers).filter(([action, handler]) => own[action] !== handler),
        ),
      }))
  }, [names])
}

/** Hears the keys before anything else in the window does, terminals included. */
export function useShortcutKeys() {
  useEffect(() => {
    addEventListener('keydown', press, { capture: true })
    return () => removeEventListener('keydown', press, { capture: true })
  }, [])
}

function press(event: KeyboardEvent) {
  // An input method goes on composing in the field that had the focus: what is typed in the next one would be lost.
  if (event.isComposing) return
  const keys = keysOf(event)
  const action = keys && actionOf(keys)
  const handler = action && useShortcutStore.getState().handlers[action]
  if (!handler || isForText(action, event.target)) return
  if (isDialogOpen()) {
    if (!dropKeysBehindDialog()) return
  } else {
    const isDone = event.repeat && !shortcuts[action].repeats
    if (!isDone && handler(keys.split('+').at(-1)!) === false) return
  }
  event.preventDefault()
  event.stopPropagation()
}

/** Whether the text field that has the focus has a use of its own for the keys of the shortcut. */
function isForText(action: Action, target: EventTarget | null): boolean {
  if (!isTextField(target)) return false
  const { notInText = false, selectsText = false } = shortcuts[action]
  // Somebody can go on from one pane's question for a password to the next one's. If the keys did nothing in the empty
  // field, the next password would be typed here.
  const isUnanswered = target instanceof HTMLInputElement && 'paneFocus' in target.dataset && !target.value
  return notInText || (selectsText && !isUnanswered)
}

/** Terminals and lists hold editable elements too, which input methods need, but shortcuts work there. */
const isTextField = (target: EventTarget | null) =>
  target instanceof HTMLElement &&
  !target.closest('.xterm, [role=listbox]') &&
  (target.matches('input, textarea') || target.isContentEditable)
