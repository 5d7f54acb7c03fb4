import type { Terminal } from '@xterm/xterm'

type Press = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'altKey' | 'metaKey'>

/** What Ctrl makes of signs and digits. xterm.js itself knows what it makes of letters. */
const controls: Record<string, string> = {
  ...{ '@': '\x00', '2': '\x00', '`': '\x00' },
  ...{ '[': '\x1b', '3': '\x1b', '{': '\x1b' },
  ...{ '\\': '\x1c', '4': '\x1c', '|': '\x1c' },
  ...{ ']': '\x1d', '5': '\x1d', '}': '\x1d' },
  ...{ '^': '\x1e', '6': '\x1e', '~': '\x1e' },
  ...{ _: '\x1f', '7': '\x1f', '/': '\x1f' },
  ...{ '?': '\x7f', '8': '\x7f' },
}

/** What a sign or a digit sends with Ctrl or Alt; nothing for other keys, and "" where it has no meaning. */
export function chordOf({ key, code, ctrlKey, altKey, metaKey }: Press): string | undefined {
  if ((!ctrlKey && !altKey) || metaKey || code.startsWith('Numpad')) return undefined
  if ([...key].length !== 1 || /^[a-z ]$/i.test(key)) return undefined
  // With another script than Latin, xterm.js goes by the key's place: Ctrl+C is where a Latin keyboard has it.
  if (/[^\p{Script=Latin}\p{Script=Common}]/u.test(key)) return undefined
  if (key > '~' && (ctrlKey || code.startsWith('Key'))) return undefined
  const sent = ctrlKey ? controls[key] : key
  if (!sent) return ''
  return altKey ? `\x1b${sent}` : sent
}

/** Sends signs and digits with Ctrl or Alt by what the keys write: xterm.js goes by an American keyboard. */
export function takeOverChords(term: Terminal) {
  term.attachCustomKeyEventHandler(event => {
    const sent = event.type === 'keydown' ? chordOf(event) : undefined
    if (sent === undefined) return true
    event.preventDefault()
    if (sent) term.input(sent)
    return false
  })
}
