import { redo, undo } from '@codemirror/commands'
import type { EditorView } from '@codemirror/view'
import { CaseSensitive, ChevronDown, ChevronUp, Regex, X } from 'lucide-react'
import { useEffect, useMemo, useRef, useState, type KeyboardEvent } from 'react'

import { Button, IconButton } from '@/ui/button'
import { TextInput } from '@/ui/field'
import { counted } from '@/ui/words'

import { keysOf } from '../settings/shortcuts'
import { mostCounted, type Finder } from './finding'
import { Pattern } from './pattern'

/** A new object each time that somebody asks to find, so that a bar that is open takes the focus again. */
export interface FindRequest {
  text: string
}

const historySteps: Record<string, typeof undo> = { 'Ctrl+Z': undo, 'Ctrl+Shift+Z': redo, 'Ctrl+Y': redo }

export function FindBar({
  finder,
  view,
  request,
  onClose,
}: {
  finder: Finder
  view: EditorView
  request: FindRequest
  onClose: () => void
}) {
  const [search, setSearch] = useState(request.text)
  const [replace, setReplace] = useState('')
  const [caseSensitive, setCaseSensitive] = useState(false)
  const [regexp, setRegexp] = useState(false)
  const [status, setStatus] = useState('')
  const [isWaiting, setIsWaiting] = useState(false)
  const field = useRef<HTMLInputElement>(null)
  /** True until something is typed into a field: Ctrl+Z then means the replacement, and not the word from before it. */
  const [hasReplaced, setHasReplaced] = useState(false)
  const pattern = useMemo(
    () => Pattern.of({ search, caseSensitive, regexp }),
    [search, caseSensitive, regexp],
  )

  useEffect(() => {
    // A selected match is what the field has found: its text must not take the place of an expression.
    if (request.text && !finder.hasSelectedMatch()) setSearch(request.text)
    field.current?.focus()
    field.current?.select()
  }, [request])
  useEffect(() => {
    if (!pattern) setStatus('')
    void finder.lookFor(pattern, {
      onCount: count => setStatus(describeMatches(count)),
      onWait: setIsWaiting,
    })
  }, [finder, pattern])
  useEffect(() => () => void finder.lookFor(), [finder])

  const onEnter = (plain: () => void) => (event: KeyboardEvent) => {
    if (event.key === 'Enter') event.shiftKey ? void finder.previous() : plain()
  }
  const replaceOne = async () => {
    if (await finder.replaceNext(replace)) setHasReplaced(true)
  }
  const replaceEach = async () => {
    const count = await finder.replaceAll(replace)
    if (count === 0) return
    setHasReplaced(true)
    setStatus(`Replaced ${counted(count, 'match', 'matches')}`)
  }
  const takeBack = (event: KeyboardEvent) => {
    const step = historySteps[keysOf(event.nativeEvent) ?? '']
    if (!step || (event.target instanceof HTMLInputElement && !hasReplaced)) return
    event.preventDefault()
    step(view)
  }

  return (
    <div
      role="search"
      data-own-undo={hasReplaced || undefined}
      onInput={() => setHasReplaced(false)}
      onKeyDown={takeBack}
      className="grid shrink-0 grid-cols-[minmax(0,320px)_1fr] items-center gap-2 border-b px-3 py-2"
    >
      <TextInput
        ref={field}
        data-takes-escape
        aria-label="Find"
        aria-invalid={search !== '' && !pattern}
        placeholder="Find"
        value={search}
        onChange={event => setSearch(event.target.value)}
        onKeyDown={onEnter(() => finder.next())}
        className="col-start-1 row-start-1"
      />
      <TextInput
        data-takes-escape
        aria-label="Replace with"
        placeholder="Replace with"
        value={replace}
        onChange={event => setReplace(event.target.value)}
        onKeyDown={onEnter(replaceOne)}
        className="col-start-1 row-start-2"
      />
      <div className="col-start-2 row-start-2 flex gap-2">
        <Button data-takes-escape onClick={replaceOne}>
          Replace
        </Button>
        <Button data-takes-escape onClick={replaceEach}>
          Replace all
        </Button>
      </div>
      <div className="col-start-2 row-start-1 flex items-center gap-1">
        <IconButton
          data-takes-escape
          label="Match case"
          icon={CaseSensitive}
          aria-pressed={caseSensitive}
          variant={caseSensitive ? 'primary' : 'ghost'}
          onClick={() => setCaseSensitive(!caseSensitive)}
        />
        <IconButton
          data-takes-escape
          label="Regular expression"
          icon={Regex}
          aria-pressed={regexp}
          variant={regexp ? 'primary' : 'ghost'}
          onClick={() => setRegexp(!regexp)}
        />
        <IconButton
          data-takes-escape
          label="Previous match"
          shortcut="Shift+Enter"
          icon={ChevronUp}
          onClick={() => finder.previous()}
        />
        <IconButton
          data-takes-escape
          label="Next match"
          shortcut="Enter"
          icon={ChevronDown}
          onClick={() => finder.next()}
        />
        <span
          role="status"
          className="grow px-2 text-sm whitespace-nowrap text-muted-foreground tabular-nums"
        >
          {search && !pattern ? 'No valid expression' : isWaiting ? 'Searching…' : status}
        </span>
        <IconButton data-takes-escape label="Close find" shortcut="Escape" icon={X} onClick={onClose} />
      </div>
    </div>
  )
}

function describeMatches(count: number | undefined): string {
  if (count === undefined) return 'This takes too long to search'
  if (count > mostCounted) return `More than ${mostCounted} matches`
  return count === 0 ? 'No match' : counted(count, 'match', 'matches')
}
