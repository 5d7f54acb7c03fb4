import { useId, useLayoutEffect, useRef, useState } from 'react'

import { reasonOf } from '@/bridge'
import { classes } from '@/ui/classes'
import { ErrorLine } from '@/ui/error-line'
import { TextInput } from '@/ui/field'
import { reportFailure } from '@/ui/notices'
import { Spinner } from '@/ui/spinner'
import { surfaceLook } from '@/ui/surface'

import { giveName } from './actions'
import type { Browser } from './browser'
import type { Naming } from './coming-names'
import { FileIcon } from './file-icon'
import { nameRefusal, splitEnding } from '../sftp/paths'

const labels = { file: 'Name of the new file', folder: 'Name of the new folder', rename: 'New name' }

/** Lies over the row that gets a name. It is no part of the row, which leaves the document when it scrolls away. */
export function NameField({
  browser,
  naming,
  top,
  focusList,
  hasStayed,
}: {
  browser: Browser
  naming: Naming
  top: number
  focusList: () => void
  /** Whether the next key is still meant for what the field names. */
  hasStayed: () => boolean
}) {
  const entry = naming.kind === 'rename' ? naming.entry : { name: '', isDir: naming.kind === 'folder' }
  const [name, setName] = useState(entry.name)
  const [fault, setFault] = useState('')
  const [isBusy, setBusy] = useState(false)
  const input = useRef<HTMLInputElement>(null)
  const note = useRef<HTMLDivElement>(null)
  const faultId = useId()
  const isCurrent = () => browser.getState().naming === naming
  const close = () => browser.setState({ naming: undefined })

  useLayoutEffect(() => {
    const field = input.current!
    field.focus()
    field.setSelectionRange(0, (entry.isDir ? entry.name : splitEnding(entry.name)[0]).length)
    return () => {
      if (document.activeElement === field) focusList()
    }
  }, [])

  // While the name is on its way, the next keys are meant for the rows.
  useLayoutEffect(() => {
    if (isBusy && document.activeElement === input.current) focusList()
  }, [isBusy])

  useLayoutEffect(() => void note.current?.scrollIntoView({ block: 'nearest' }), [fault])

  // The names of hidden and filtered entries are taken too.
  const refusal = () =>
    nameRefusal(name, name => browser.getState().entries.some(other => other.name === name))

  function submit() {
    if (isBusy) return
    if (naming.kind === 'rename' && name === entry.name) return close()
    const refused = refusal()
    if (refused) return setFault(refused)
    setBusy(true)
    giveName(browser, naming, name).catch(failure => {
      if (isCurrent() && !hasStayed()) close()
      if (!isCurrent()) return reportFailure(`Could not use the name ${name}`)(failure)
      setBusy(false)
      setFault(reasonOf(failure))
      input.current!.focus()
    })
  }

  return (
    <div
      style={{ top }}
      className={classes(
        'absolute inset-x-1 z-10 flex h-7 items-center gap-0.5 bg-background px-2',
        isBusy && 'pointer-events-none',
      )}
    >
      {isBusy ? <Spinner /> : <FileIcon entry={{ name, isDir: entry.isDir }} />}
      <TextInput
        ref={input}
        aria-label={labels[naming.kind]}
        aria-invalid={fault !== '' || undefined}
        aria-describedby={fault ? faultId : undefined}
        readOnly={isBusy}
        value={name}
        className="h-7! rounded-sm! px-[5px]! -outline-offset-2"
        onChange={event => {
          setName(event.target.value)
          setFault('')
        }}
        onKeyDown={event => {
          event.stopPropagation()
          if (event.key === 'Enter' && !event.nativeEvent.isComposing) submit()
          if (event.key === 'Escape') close()
        }}
        onBlur={() => {
          // While another window has the focus, the field stays as it is.
          if (!isCurrent() || isBusy || !document.hasFocus()) return
          if (fault || refusal()) close()
          else submit()
        }}
      />
      {fault && (
        <div ref={note} className={classes(surfaceLook, 'absolute top-8 right-2 left-6.5 px-2 py-1')}>
          <ErrorLine id={faultId}>{fault}</ErrorLine>
        </div>
      )}
    </div>
  )
}
