import type { IBuffer, Terminal } from '@xterm/xterm'

/** In ms without output: a prompt is whole by then. */
const whole = 300
/** By then a text that isn't a prompt is a question, and somebody who types may be answering it. */
const asked = 2000
/** A start-up file can take its time without a word. */
const silent = 10_000
/** Nobody waits for the command any more. */
const forgotten = 60_000

/**
 * As in "$ ", "web1:~# ", "web1% " and "anna@web1:~> ". Elsewhere a ">" ends a question ("Press <Enter>", "Choice> "), and
 * a "%" tells how far something is.
 */
const prompt = /([#$»›❯➜\p{Co}]|(^|\s)([^\d\s]\S*)?%|(^|[\s:])[~/]\S*>)\s*$/u

const beforeCursor = (buffer: IBuffer) =>
  buffer.getLine(buffer.baseY + buffer.cursorY)?.translateToString(true, 0, buffer.cursorX) ?? ''

/**
 * Whether a new session's shell waits for a line. Shells tell that by switching on the marks around pastes. dash, BusyBox
 * and bash before 5.1 don't, so there it is seen by the prompt. False when something else waits for the person, such as a
 * question of a start-up file, and nothing while neither is clear. `quiet` says for how many ms nothing was printed, and
 * `held` for how many the person's keys have waited, if there are any.
 */
export function shellWaits(
  { buffer: { active }, modes }: Pick<Terminal, 'buffer' | 'modes'>,
  quiet: number,
  held?: number,
): boolean | undefined {
  // A start-up file has started a program that fills the terminal, such as tmux. Some only show for a moment.
  if (active.type === 'alternate') return quiet >= whole || held !== undefined ? false : undefined
  const text = beforeCursor(active)
  if (modes.bracketedPasteMode || (quiet >= whole && prompt.test(text))) return true
  if (held === undefined) return quiet >= forgotten ? false : undefined
  const isAnswer = (text && quiet >= asked) || Math.max(quiet, held) >= silent
  return isAnswer ? false : undefined
}

/** As in "Password: ", "Your choice [1]: " and "Go on? [Y/n] ". */
const question = /[:?]\s*([[(][^\])]*[\])]\s*)?$/

/** Whether a question stood there for that many ms when somebody began to type, so that they answer it. */
export function isAsked({ buffer: { active } }: Pick<Terminal, 'buffer'>, stood: number): boolean {
  return stood >= whole && question.test(beforeCursor(active))
}
