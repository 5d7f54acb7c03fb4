interface Shortcut {
  label: string
  /** The default keys. `1-9` and `Arrows` stand for each of these keys. */
  keys: string
  /** In a text field these keys have a meaning of their own, so the shortcut does nothing there. */
  notInText?: boolean
  /**
   * In a text field these keys select text, and the shortcut does nothing there. It works only in a field that got the
   * keyboard together with its pane, while that is empty.
   */
  selectsText?: boolean
  /** Held down, these keys do it again and again. Others do it once: else they would close one tab after the other. */
  repeats?: boolean
}

/** Everything that can be done from the keyboard, wherever the focus is. All other keys go to the shell. */
export const shortcutGroups = {
  velith: {
    hosts: { label: 'Hosts', keys: 'Ctrl+Shift+O' },
    settings: { label: 'Settings', keys: 'Ctrl+Comma' },
  },
  Tabs: {
    newTab: { label: 'New tab', keys: 'Ctrl+Shift+T' },
    close: { label: 'Close tab or pane', keys: 'Ctrl+Shift+W' },
    newWindow: { label: 'Move tab or pane to a new window', keys: 'Ctrl+Shift+N' },
    nextTab: { label: 'Next tab', keys: 'Ctrl+Tab', repeats: true },
    previousTab: { label: 'Previous tab', keys: 'Ctrl+Shift+Tab', repeats: true },
    goToTab: { label: 'Go to tab', keys: 'Alt+1-9' },
    findTab: { label: 'Find a tab', keys: 'Ctrl+Shift+A' },
    reconnectAll: { label: 'Reconnect all lost tabs', keys: 'Ctrl+Shift+R' },
  },
  Panes: {
    splitRight: { label: 'Split right', keys: 'Ctrl+Shift+D' },
    splitDown: { label: 'Split down', keys: 'Ctrl+Shift+E' },
    focusPane: {
      label: 'Pane in that direction',
      keys: 'Ctrl+Shift+Arrows',
      selectsText: true,
      repeats: true,
    },
    broadcast: { label: 'Broadcast input to all panes', keys: 'Ctrl+Shift+B' },
  },
  Terminal: {
    copy: { label: 'Copy', keys: 'Ctrl+Shift+C', notInText: true },
    paste: { label: 'Paste', keys: 'Ctrl+Shift+V', notInText: true },
    find: { label: 'Find', keys: 'Ctrl+Shift+F' },
    largerText: { label: 'Larger text', keys: 'Ctrl+Plus', repeats: true },
    smallerText: { label: 'Smaller text', keys: 'Ctrl+Minus', repeats: true },
    normalText: { label: 'Normal text size', keys: 'Ctrl+0' },
  },
} as const satisfies Record<string, Record<string, Shortcut>>

type Groups = typeof shortcutGroups
export type Action = { [K in keyof Groups]: keyof Groups[K] }[keyof Groups]

export const shortcuts = Object.assign({}, ...Object.values(shortcutGroups)) as Record<Action, Shortcut>
export const actions = Object.keys(shortcuts) as Action[]

type Press = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey'>

/** What was pressed, as "Ctrl+Shift+T"; nothing while only modifiers are down. */
export function keysOf(press: Press): string | undefined {
  const key = keyOf(press)
  if (!key) return undefined
  // On many keyboards a plus is typed with Shift. That Shift is no part of the shortcut.
  const shift = press.shiftKey && press.key !== '+'
  const held = { Ctrl: press.ctrlKey, Alt: press.altKey, Shift: shift, Super: press.metaKey }
  return [...Object.entries(held).flatMap(([name, isDown]) => (isDown ? name : [])), key].join('+')
}

/**
 * Letters and the signs in velith's own shortcuts are named by what the key writes, all other keys by their place on
 * the keyboard: with Shift a key writes something else, such as "<" in place of a comma.
 */
function keyOf({ key, code, altKey, shiftKey }: Press): string | undefined {
  if (/^[a-z]$/i.test(key)) return key.toUpperCase()
  if (/^(Control|Alt|Shift|Meta|OS|CapsLock|NumLock)/.test(code) || ['AltGraph', 'Dead'].includes(key))
    return undefined
  // Some keyboards have brackets on a digit's key, with AltGr. Ctrl+] belongs to the shell there too.
  if (!shiftKey && /^[[\]{}\\|@#~^`]$/.test(key) && /^(Digit|Minus|Equal)/.test(code)) return key
  if (key === '+' || code === 'Equal') return 'Plus'
  // A French keyboard has the minus on the 6, and Alt+6 goes to the sixth tab.
  if (key === '-' && !(altKey && code === 'Digit6')) return 'Minus'
  if (key === ',') return 'Comma'
  if (key === ';') return 'Semicolon'
  return code.replace(/^(Key|Digit|Numpad|Arrow)/, '') || undefined
}

const families = [
  [/(?<=^|\+)[1-9]$/, '1-9'],
  [/(?<=^|\+)(Left|Right|Up|Down)$/, 'Arrows'],
] as const

/** The keys with the whole family in place of one of its keys: "Alt+1-9" for "Alt+3". */
export const familyOf = (keys: string) =>
  families.reduce((text, [member, family]) => text.replace(member, family), keys)

export const isFamily = (keys: string) => /(1-9|Arrows)$/.test(keys)

/** Why these keys can't be a shortcut. */
export function refusalOf(keys: string): string | undefined {
  const held = keys.split('+').slice(0, -1)
  if (held.length === 0 || held.join() === 'Shift')
    return /^(Shift\+)?F\d+$/.test(keys) ? undefined : 'Hold Ctrl or Alt as well.'
  if (/^Ctrl\+[A-Z]$/.test(keys)) return 'Ctrl with a letter belongs to the shell.'
  return undefined
}
