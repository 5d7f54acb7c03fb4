import {
  closeSearchPanel,
  findNext,
  findPrevious,
  openSearchPanel,
  replaceAll,
  replaceNext,
  SearchQuery,
  setSearchQuery,
} from '@codemirror/search'
import type { EditorView } from '@codemirror/view'
import { CaseSensitive, ChevronDown, ChevronUp, Regex, X } from 'lucide-react'
import { useEffect, useMemo, useRef, useState, type KeyboardEvent } from 'react'

import { Button, IconButton } from '@/ui/button'
import { TextInput } from '@/ui/field'

/** A new object each time that somebody asks to find, so that a bar that is open takes the focus again. */
export interface FindRequest {
  text: string
}

const mostCounted = 1000

export function FindBar({
  view,
  request,
  onClose,
}: {
  view: EditorView
  request: FindRequest
  onClose: () => void
}) {
  const [search, setSearch] = useState(request.text)
  const [replace, setReplace] = useState('')
  const [caseSensitive, setCaseSensitive] = useState(false)
  const [regexp, setRegexp] = useState(false)
  const [matches, setMatches] = useState(0)
  const field = useRef<HTMLInputElement>(null)
  const query = useMemo(
    () => new SearchQuery({ search, replace, caseSensitive, regexp, literal: !regexp }),
    [search, replace, caseSensitive, regexp],
  )

  useEffect(() => () => void closeSearchPanel(view), [view])
  useEffect(() => {
    if (request.text) setSearch(request.text)
    field.current?.focus()
    field.current?.select()
  }, [request])
  useEffect(() => {
    openSearchPanel(view)
    view.dispatch({ effects: setSearchQuery.of(query) })
    setMatches(countMatches(view, query))
  }, [view, query])
  // A longer word may still match where the shorter one did, so the search begins at the start of that match.
  useEffect(() => {
    if (!query.valid) return
    view.dispatch({ selection: { anchor: view.state.selection.main.from } })
    findNext(view)
  }, [search, caseSensitive, regexp])

  const run = (command: (view: EditorView) => boolean) => {
    if (!query.valid) return
    command(view)
    setMatches(countMatches(view, query))
  }
  const onEnter = (plain: typeof findNext, shifted: typeof findNext) => (event: KeyboardEvent) => {
    if (event.key === 'Enter') run(event.shiftKey ? shifted : plain)
  }

  return (
    <div
      role="search"
      className="grid shrink-0 grid-cols-[minmax(0,320px)_1fr] items-center gap-2 border-b px-3 py-2"
    >
      <TextInput
        ref={field}
        data-takes-escape
        aria-label="Find"
        aria-invalid={search !== '' && !query.valid}
        placeholder="Find"
        value={search}
        onChange={event => setSearch(event.target.value)}
        onKeyDown={onEnter(findNext, findPrevious)}
        className="col-start-1 row-start-1"
      />
      <TextInput
        data-takes-escape
        aria-label="Replace with"
        placeholder="Replace with"
        value={replace}
        onChange={event => setReplace(event.target.value)}
        onKeyDown={onEnter(replaceNext, findPrevious)}
        className="col-start-1 row-start-2"
      />
      <div className="col-start-2 row-start-2 flex gap-2">
        <Button data-takes-escape onClick={() => run(replaceNext)}>
          Replace
        </Button>
        <Button data-takes-escape onClick={() => run(replaceAll)}>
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
          onClick={() => run(findPrevious)}
        />
        <IconButton
          data-takes-escape
          label="Next match"
          shortcut="Enter"
          icon={ChevronDown}
          onClick={() => run(findNext)}
        />
        <span
          role="status"
          className="grow px-2 text-sm whitespace-nowrap text-muted-foreground tabular-nums"
        >
          {search && (query.valid ? describeMatches(matches) : 'No valid expression')}
        </span>
        <IconButton data-takes-escape label="Close find" shortcut="Escape" icon={X} onClick={onClose} />
      </div>
    </div>
  )
}

function countMatches(view: EditorView, query: SearchQuery): number {
  if (!query.valid) return 0
  const cursor = query.getCursor(view.state)
  let count = 0
  while (count <= mostCounted && !cursor.next().done) count++
  return count
}

function describeMatches(count: number): string {
  if (count > mostCounted) return `More than ${mostCounted} matches`
  if (count === 0) return 'No match'
  return count === 1 ? '1 match' : `${count} matches`
}
