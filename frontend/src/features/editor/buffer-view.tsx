import { useEffect, useLayoutEffect, useRef, type KeyboardEvent } from 'react'

import { FindBar, type FindRequest } from './find-bar'
import type { TextBuffer } from './text-buffer'

/** The text of a file, with the find bar above it while that is asked for. */
export default function BufferView({
  buffer,
  finding,
  onFindClosed,
}: {
  buffer: TextBuffer
  finding: FindRequest | undefined
  onFindClosed: () => void
}) {
  const { view, finder } = buffer
  const place = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => buffer.showIn(place.current!), [buffer])
  useEffect(() => view.focus(), [view])

  const closeFind = () => {
    onFindClosed()
    view.focus()
  }
  // With this attribute, Escape closes the find bar and not the dialog around a local file.
  useEffect(() => void view.contentDOM.toggleAttribute('data-takes-escape', !!finding), [view, finding])

  const press = (event: KeyboardEvent) => {
    if (finding && event.key === 'Escape') closeFind()
    const pattern = finding ? undefined : finder.last
    if (event.key === 'F3') void (event.shiftKey ? finder.previous(pattern) : finder.next(pattern))
  }

  return (
    <div className="flex min-h-0 grow flex-col" onKeyDown={press}>
      {finding && <FindBar finder={finder} view={view} request={finding} onClose={closeFind} />}
      <div ref={place} className="min-h-0 grow" />
    </div>
  )
}
