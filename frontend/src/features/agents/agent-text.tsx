import { useLayoutEffect, useRef, useState } from 'react'

import { classes } from '@/ui/classes'

const hidden = /⟨(?:U\+[0-9A-F]+(?: ×\d+)?|\d+ (?:invisible characters|combining marks|blank lines|blanks))⟩/
const markers = {
  text: new RegExp(`(${hidden.source})`),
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
  isKeys = false,
  isLive = false,
  className,
}: {
  label: string
  text: string
  isKeys?: boolean
  /** For a text that can change at any time: the box keeps its height, and the newest lines stay in sight. */
  isLive?: boolean
  className?: string
}) {
  const box = useRef<HTMLPreElement>(null)
  const [overflows, setOverflows] = useState(false)
  useLayoutEffect(() => {
    const element = box.current!
    const observer = new ResizeObserver(() => {
      setOverflows(element.scrollHeight > element.clientHeight + 1)
      if (isLive) element.scrollTop = element.scrollHeight
    })
    observer.observe(element)
    return () => observer.disconnect()
  }, [text, isLive])
  const lines = text.split('\n').length
  const isShort = lines === 1 && text.length < 60
  return (
    <div className={classes('flex flex-col gap-1', isShort || isLive ? 'shrink-0' : 'min-h-14', className)}>
      <div className="flex shrink-0 justify-between gap-4 text-sm">
        <span className="text-muted-foreground">{label}</span>
        {overflows && (
          <span className="font-medium">{lines > 1 && `${lines} lines. `}Scroll to read all of it.</span>
        )}
      </div>
      <pre
        ref={box}
        role="group"
        aria-label={label}
        tabIndex={overflows ? 0 : undefined}
        className={classes(
          exactLook,
          'min-h-8.5 overflow-y-auto rounded-md border border-input bg-muted px-2 py-1.5 text-base whitespace-break-spaces wrap-anywhere select-text',
          isLive && 'h-20',
        )}
      >
        {piecesOf(text, markers[isKeys ? 'keys' : 'text']).map((part, index) =>
          index % 2 === 0 ? (
            part
          ) : (
            <mark key={index} className="mx-px rounded-[3px] bg-warning px-0.5 text-warning-foreground">
              {part}
            </mark>
          ),
        )}
      </pre>
    </div>
  )
}
