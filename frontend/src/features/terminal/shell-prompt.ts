import type { Terminal } from '@xterm/xterm'

/** In ms without output: a prompt is whole by then. */
const whole = 300
/** By then a text that isn't a prompt is a question, and what somebody has typed is the answer. */
const asked = 2000
/** A start-up file can take its time without a word. */
const silent = 10_000
/** Nobody waits for the command any more. */
const forgotten = 60_000

/** As in "$ ", "web1:~# " and "~ ❯ ". Questions end in a colon, a bracket or a question mark. */
const prompt = /[#%»›❯\p{S}\p{Co}]\s*$/u

/**
 * Whether a new session's shell waits for a line. Shells tell that by switching on the marks around pastes. dash, BusyBox
 * and bash before 5.1 don't, so there it is seen by the prompt. False when something else waits for the person, such as a
 * question of a start-up file, and nothing while neither is clear. `quiet` says for how many ms nothing was printed.
 */
export function shellWaits(
  { buffer: { active }, modes }: Pick<Terminal, 'buffer' | 'modes'>,
  quiet: number,
  hasTyped: boolean,
): boolean | undefined {
  const isFull = active.type === 'alternate' // a program that a start-up file has started, such as tmux
  const line = active.getLine(active.baseY + active.cursorY)
  const text = line?.translateToString(true, 0, active.cursorX) ?? ''
  if (!isFull && (modes.bracketedPasteMode || (quiet >= whole && prompt.test(text)))) return true
  const patience = !hasTyped ? forgotten : isFull || text ? asked : silent
  return quiet >= patience ? false : undefined
}
