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

/** The field's text, and the one that is sought: a search can take longer than the next key, so it waits for a pause. */
function useSoughtText({ search, term }: TerminalScreen) {
  const [text, setText] = useState(() => term.getSelection().split('\n')[0] || search.lastText)
  const [sought, setSought] = useState(text)
  useEffect(() => {
    search.lastText = text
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
  return { text, setText, sought, setSought }
}

/** Marks and counts the matches. */
function useMatches({ search, term }: TerminalScreen, sought: string, caseSensitive: boolean) {
  const [{ resultIndex, resultCount }, setResults] = useState({ resultIndex: -1, resultCount: 0 })
  const [isCovered, setCovered] = useState(false)
  const [decorations, setDecorations] = useState(findMarks)
  useEffect(() => onAppearanceChange(() => setDecorations(findMarks())), [])

  // This runs before the field is drawn, which would else show the last search's count beside the new text.
  useLayoutEffect(() => {
    const results = search.onDidChangeResults(found => {
      setResults(found)
      const line = term.getSelectionPosition()?.start.y
      setCovered(line !== undefined && line - term.buffer.active.viewportY < coveredLines)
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
  return {
    options: { caseSensitive, decorations },
    isCovered,
    found: resultCount > 0 ? position : 'No match',
  }
}

interface Props {
  ref: Ref<HTMLInputElement>
  screen: TerminalScreen
  onClose: () => void
}

/** Searches from the newest line upwards: what one looks for has mostly just gone by. */
export function FindField({ ref, screen, onClose }: Props) {
  const { text, setText, sought, setSought } = useSoughtText(screen)
  const [caseSensitive, setCaseSensitive] = useState(false)
  const { options, isCovered, found } = useMatches(screen, sought, caseSensitive)
  /** Goes on from the first match, which is looked for now if the typing has only just ended. */
  const step = (direction: Direction) => {
    flushSync(() => setSought(text))
    screen.search[direction](text, options)
  }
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
          isCovered ? 'bottom-2' : 'top-2', // where it doesn't hide the match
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
          onKeyDown={event => event.key === 'Enter' && step(event.shiftKey ? 'findNext' : 'findPrevious')}
          className="-outline-offset-1"
        />
        <output className="min-w-18 shrink-0 px-2 text-center text-sm whitespace-nowrap text-muted-foreground tabular-nums">
          {sought && found}
        </output>
        <Buttons {...{ caseSensitive, setCaseSensitive, step, onClose }} />
      </div>
    </EditMenuRegion>
  )
}

type Direction = 'findPrevious' | 'findNext'

function Buttons({
  caseSensitive,
  setCaseSensitive,
  step,
  onClose,
}: {
  caseSensitive: boolean
  setCaseSensitive: (isOn: boolean) => void
  step: (direction: Direction) => void
  onClose: () => void
}) {
  return (
    <>
      <IconButton
        label="Match case"
        icon={CaseSensitive}
        aria-pressed={caseSensitive}
        variant={caseSensitive ? 'primary' : 'ghost'}
        onClick={() => setCaseSensitive(!caseSensitive)}
      />
      <IconButton label="Find above" shortcut="Enter" icon={ChevronUp} onClick={() => step('findPrevious')} />
      <IconButton
        label="Find below"
        shortcut="Shift+Enter"
        icon={ChevronDown}
        onClick={() => step('findNext')}
      />
      <IconButton label="Close the search" shortcut="Escape" icon={X} onClick={onClose} />
    </>
  )
}
