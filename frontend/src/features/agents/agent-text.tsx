import { useLayoutEffect, useRef, useState } from 'react'

import { classes } from '@/ui/classes'

const hidden =
  /⟨(?:U\+[0-9A-F]+(?: ×\d+)?|\d+ (?:invisible characters|combining marks|blank lines|blanks)|earlier keys left out)⟩/
const markers = {
  text: new RegExp(`(${hidden.source}|⏎(?=\\n))`),
  keys: new RegExp(`(${hidden.source}|[⏎⇥⌫]|\\^[@-_])`),
}

/**
 * The most markers that are coloured. Each is an element, and of the tens of thousands that an agent can ask for, the
 * web view would stand still for many seconds. The others are told from the agent's text by their brackets.
 */
const mostMarks = 1000

/** The text in pieces, of which every second one is a marker. */
function piecesOf(text: string, marker: RegExp): string[] {
  const pieces = text.split(marker, 2 * mostMarks)
  const rest = text.slice(pieces.join('').length)
  return rest ? [...pieces, rest] : pieces
}

/** Characters stand in the order in which a shell gets them, also those of scripts that run from the right. */
export const exactLook =
  'font-terminal [direction:ltr] [font-variant-ligatures:none] [unicode-bidi:bidi-override]'

/**
 * Shows all that an agent has written, with the back end's markers in place of invisible characters. The box shrinks
 * when room is short, and then says that there is more to read.
 */
export function AgentText({
  label,
  text,
  textBelow,
  isKeys = false,
  isSmall = false,
  isStart = false,
  className,
}: {
  label: string
  text: string
  /** For a live text: the box keeps its height, and shows the end of `text` until somebody scrolls in it. */
  textBelow?: string
  isKeys?: boolean
  isSmall?: boolean
  /** The agent has written more than `text`. */
  isStart?: boolean
  className?: string
}) {
  const box = useRef<HTMLPreElement>(null)
  const end = useRef<HTMLSpanElement>(null)
  const place = useRef(0)
  const [overflows, setOverflows] = useState(false)
  const isLive = textBelow !== undefined
  const marker = markers[isKeys ? 'keys' : 'text']
  useLayoutEffect(() => {
    const element = box.current!
    const observer = new ResizeObserver(() => {
      const most = element.scrollHeight - element.clientHeight
      setOverflows(most > 1)
      if (!isLive || Math.abs(element.scrollTop - Math.min(place.current, most)) > 1) return
      // The lines above the end can hold what the keys answer, and those below can be a part of the same command.
      element.scrollTop = end.current!.offsetTop - element.clientHeight / 2
      place.current = element.scrollTop
    })
    observer.observe(element)
    return () => observer.disconnect()
  }, [text, textBelow, isLive])
  const lines = text.split('\n').length
  // A line that is only wrapped must not look like two: the second could be a command of its own.
  const shown = isKeys || isLive ? text : text.replaceAll('\n', '⏎\n')
  const isShort = lines === 1 && text.length < 60
  return (
    <div className={classes('flex flex-col gap-1', isShort || isLive ? 'shrink-0' : 'min-h-14', className)}>
      <div className="flex shrink-0 justify-between gap-4 text-sm">
        <span className="text-muted-foreground">{label}</span>
        {overflows && (
          <span className={isLive ? 'text-muted-foreground' : 'font-medium'}>
            {isLive || isStart
              ? 'Scroll for more'
              : `${lines > 1 ? `${lines} lines. ` : ''}Scroll to read all of it.`}
          </span>
        )}
      </div>
      <pre
        ref={box}
        role="group"
        aria-label={label}
        tabIndex={overflows ? 0 : undefined}
        className={classes(
          exactLook,
          isSmall ? 'min-h-7' : 'min-h-8.5',
          'overflow-y-auto rounded-md border border-input bg-muted px-2 whitespace-break-spaces wrap-anywhere select-text',
          isSmall ? 'py-1 text-sm' : 'py-1.5 text-base',
          isLive && 'relative h-28',
        )}
      >
        <Marked text={shown} marker={marker} />
        {isLive && (
          <>
            <span ref={end} />
            <Marked text={textBelow} marker={marker} />
          </>
        )}
      </pre>
    </div>
  )
}

const Marked = ({ text, marker }: { text: string; marker: RegExp }) =>
  piecesOf(text, marker).map((part, index) =>
    index % 2 === 0 ? (
      part
    ) : (
      <mark key={index} className="mx-px rounded-[3px] bg-warning px-0.5 text-warning-foreground">
        {part}
      </mark>
    ),
  )
