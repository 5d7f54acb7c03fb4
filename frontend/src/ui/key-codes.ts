/** The key codes of an American keyboard, by the places of its keys. */
const signs: Record<string, number> = {
  ...{ Semicolon: 186, Equal: 187, Comma: 188, Minus: 189, Period: 190, Slash: 191, Backquote: 192 },
  ...{ BracketLeft: 219, Backslash: 220, BracketRight: 221, Quote: 222 },
}

const keyCodeAt = (code: string): number =>
  signs[code] ?? /^(?:Key|Digit)(.)$/.exec(code)?.[1]!.charCodeAt(0) ?? 0

/**
 * WebKitGTK has no key code for a letter of another script than Latin. But the terminal and the editor go by that code
 * when such a letter is pressed with Ctrl or Alt: Ctrl+C is where the C of a Latin keyboard is. So these keys get the
 * code that other web views give them.
 */
function complete(event: KeyboardEvent) {
  if (event.keyCode === 0 && (event.ctrlKey || event.altKey))
    Object.defineProperty(event, 'keyCode', { value: keyCodeAt(event.code) })
}

export const completeKeyCodes = () => addEventListener('keydown', complete, { capture: true })
