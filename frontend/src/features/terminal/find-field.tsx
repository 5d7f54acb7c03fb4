import { CaseSensitive, ChevronDown, ChevronUp, X } from 'lucide-react'
import { useEffect, useLayoutEffect, useState, type Ref } from 'react'
import { flushSync } from 'react-dom'

import { IconButton } from '@/ui/button'
import { classes } from '@/ui/classes'
import { EditMenuRegion } from '@/ui/edit-menu'
import { TextInput } from '@/ui/field'

import { findMarks, onAppearanceChange } from './appearance'
import type { TerminalScreen } from './screen'

/** The search marks and counts at most this many matches. */
const mostCounted = 1000

/** How many lines the field hides while it stands at the top. */
const coveredLines = 3

/** Searches from the newest line upwards: what one looks for has mostly just gone by. */
export function FindField({
  ref,
  screen: { search, term },
  onClose,
}: {
  ref: Ref<HTMLInputElement>
  screen: TerminalScreen
  onClose: () => void
}) {
  const [text, setText] = useState(() => term.getSelection().split('\n')[0]!)
  // A search can take longer than the next key, so it begins when the typing pauses.
  const [sought, setSought] = useState(text)
  useEffect(() => {
    let isWanted = true
    const timer = setTimeout(async () => {
      await search.readLines(() => isWanted)
      if (isWanted) setSought(text)
    }, 150)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [search, text])
  const [caseSensitive, setCaseSensitive] = useState(false)
  const [{ resultIndex, resultCount }, setResults] = useState({ resultIndex: -1, resultCount: 0 })

  // The field moves to the bottom when it would hide the match.
  const [isAtBottom, setIsAtBottom] = useState(false)

  const [decorations, setDecorations] = useState(findMarks)
  useEffect(() => onAppearanceChange(() => setDecorations(findMarks())), [])

  const up = () => search.findPrevious(text, { caseSensitive, decorations })
  const down = () => search.findNext(text, { caseSensitive, decorations })
  /** Goes on from the first match, which is looked for now if the typing has only just ended. */
  const step = (find: () => boolean) => {
    flushSync(() => setSought(text))
    find()
  }

  // This runs before the field is drawn, which would else show the last search's count beside the new text.
  useLayoutEffect(() => {
    const results = search.onDidChangeResults(found => {
      setResults(found)
      const line = term.getSelectionPosition()?.start.y
      setIsAtBottom(line !== undefined && line - term.buffer.active.viewportY < coveredLines)
    })
    if (sought) search.findPrevious(sought, { caseSensitive, decorations })
    return () => {
      results.dispose()
      search.clearDecorations()
      term.clearSelection()
    }
  }, [search, sought, caseSensitive, decorations])

  const count = resultCount >= mostCounted ? `${mostCounted}+` : resultCount
  const position = resultIndex < 0 ? `${count} found` : `${resultIndex + 1} of ${count}`
  return (
    <EditMenuRegion>
      <div
        role="search"
        onKeyDown={event => {
          if (event.key !== 'Escape') return
          event.preventDefault() // or the shell, which gets the focus, would hear the rest of this press
          onClose()
        }}
        className={classes(
          isAtBottom ? 'bottom-2' : 'top-2',
          'absolute right-4 z-15 flex w-96 max-w-[calc(100%-24px)] items-center rounded-md border border-border bg-popover p-1 text-popover-foreground shadow-popover',
        )}
      >
        <TextInput
          ref={ref}
          autoFocus
          aria-label="Find"
          placeholder="Find"
          value={text}
          onFocus={event => event.target.select()}
          onChange={event => setText(event.target.value)}
          onKeyDown={event => event.key === 'Enter' && step(event.shiftKey ? down : up)}
          className="-outline-offset-1"
        />
        <output className="min-w-18 shrink-0 px-2 text-center text-sm whitespace-nowrap text-muted-foreground tabular-nums">
          {sought && (resultCount > 0 ? position : 'No match')}
        </output>
        <IconButton
          label="Match case"
          icon={CaseSensitive}
          aria-pressed={caseSensitive}
          variant={caseSensitive ? 'primary' : 'ghost'}
          onClick={() => setCaseSensitive(!caseSensitive)}
        />
        <IconButton label="Find above" shortcut="Enter" icon={ChevronUp} onClick={() => step(up)} />
        <IconButton label="Find below" shortcut="Shift+Enter" icon={ChevronDown} onClick={() => step(down)} />
        <IconButton label="Close the search" shortcut="Escape" icon={X} onClick={onClose} />
      </div>
    </EditMenuRegion>
  )
}
