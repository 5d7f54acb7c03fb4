import { CircleAlert, FileX, Save, Search, TriangleAlert } from 'lucide-react'
import { lazy, Suspense, useEffect, useState, type KeyboardEvent, type ReactNode } from 'react'

import { reasonOf } from '@/bridge'
import { whyNotEditable } from '@/bridge/failure-texts'
import { Button, IconButton } from '@/ui/button'
import { EmptyState, Loading } from '@/ui/empty-state'
import { ErrorLine } from '@/ui/error-line'
import { isFocusLost } from '@/ui/focus'

import { nameOf } from '../sftp/paths'
import { keysOf } from '../settings/shortcuts'
import type { FindRequest } from './find-bar'
import { load, save, type EditorFile } from './store'
import type { TextBuffer } from './text-buffer'

// The editor's code is large and few starts need it.
const BufferView = lazy(() => import('./buffer-view'))

interface Props {
  id: string
  file: EditorFile
  title: ReactNode
  closeButton?: ReactNode
  /** Offered when the file can't be edited. */
  onDownload?: () => void
  onOpenWith?: () => void
  /** While the file is out of reach: the button that leads to it again. */
  wayBack?: ReactNode
  /** More about the failure, if that is known. */
  advice?: string
}

/** An open file, in a tab or in a dialog. */
export function Editor(props: Props) {
  const { id, file, title, closeButton } = props
  const { buffer, failure } = file
  const [finding, setFinding] = useState<FindRequest>()

  // When a band above the text goes, its button may have had the focus: the text gets it then.
  useEffect(() => {
    if (isFocusLost()) buffer?.view.focus()
  }, [failure, file.isBehind])

  const find = () => {
    if (!buffer) return
    const { state } = buffer.view
    const selected = state.sliceDoc(state.selection.main.from, state.selection.main.to)
    setFinding({ text: selected.length > 100 || selected.includes('\n') ? '' : selected })
  }
  const actions: Record<string, () => unknown> = { 'Ctrl+S': () => save(id), 'Ctrl+F': find, 'Ctrl+H': find }
  const press = (event: KeyboardEvent) => {
    const action = actions[keysOf(event.nativeEvent) ?? '']
    if (!action) return
    event.preventDefault()
    action()
  }

  return (
    <div className="flex min-h-0 min-w-0 grow flex-col" onKeyDown={press}>
      <header className="flex h-12 shrink-0 items-center gap-2 border-b pr-3 pl-4">
        {title}
        {file.isDirty && <UnsavedDot />}
        <span className="grow" />
        {buffer && <Tools id={id} file={file} buffer={buffer} find={find} />}
        {closeButton}
      </header>
      {buffer ? (
        <>
          <Bands {...props} />
          <Suspense>
            <BufferView buffer={buffer} finding={finding} onFindClosed={() => setFinding(undefined)} />
          </Suspense>
        </>
      ) : failure ? (
        <Unopened {...props} />
      ) : (
        <Loading text="Reading the file" />
      )}
    </div>
  )
}

const reasonIn = ({ file: { failure }, advice }: Props) =>
  [reasonOf(failure?.text ?? ''), advice].filter(Boolean).join('. ')

function Tools({
  id,
  file: { isDirty, busy },
  buffer,
  find,
}: Pick<Props, 'id' | 'file'> & { buffer: TextBuffer; find: () => void }) {
  const { lineEnding } = buffer.form
  return (
    <>
      {lineEnding !== 'LF' && (
        <span className="shrink-0 text-sm text-muted-foreground">
          {lineEnding === 'CRLF' ? 'CRLF' : 'Mixed line endings'}
        </span>
      )}
      <IconButton label="Find and replace" shortcut="Ctrl+F" icon={Search} onClick={find} />
      <Button
        variant={isDirty ? 'primary' : 'secondary'}
        icon={Save}
        disabled={!isDirty}
        busy={busy === 'saving'}
        onClick={() => {
          buffer.view.focus()
          void save(id)
        }}
      >
        Save
      </Button>
    </>
  )
}

/** What the person should know about the text below. */
function Bands(props: Props) {
  const { id, file, wayBack } = props
  return (
    <>
      {file.failure && (
        <Band action={wayBack}>
          <ErrorLine>
            {file.failure.of === 'saving' ? 'Not saved.' : 'Not loaded again.'} {reasonIn(props)}
          </ErrorLine>
        </Band>
      )}
      {file.isBehind && (
        <Band action={<Button onClick={() => void load(id)}>Load again</Button>}>
          <p role="status" className="flex items-center gap-2 text-sm">
            <TriangleAlert size={14} className="shrink-0 text-warning-mark" aria-hidden />
            This file was saved in another editor. Loading it again drops your changes.
          </p>
        </Band>
      )}
    </>
  )
}

export const UnsavedDot = () => (
  <span role="img" aria-label="Unsaved changes" className="size-2 shrink-0 rounded-full bg-current" />
)

const Band = ({ action, children }: { action: ReactNode; children: ReactNode }) => (
  <div className="flex min-h-12 shrink-0 items-center justify-between gap-4 border-b bg-muted py-2 pr-3 pl-4">
    {children}
    {action}
  </div>
)

function Unopened(props: Props) {
  const { id, file, onDownload, onOpenWith, wayBack } = props
  const failure = reasonIn(props)
  const reason = whyNotEditable(failure)
  const tryAgain = (
    <Button autoFocus data-pane-focus onClick={() => void load(id)}>
      Try again
    </Button>
  )
  if (!reason)
    return (
      <EmptyState
        icon={CircleAlert}
        title="Could not read the file"
        text={failure}
        action={wayBack ?? tryAgain}
      />
    )
  return (
    <EmptyState
      icon={FileX}
      title={
        <>
          <bdi>{nameOf(file.path)}</bdi> can't be edited here
        </>
      }
      text={reason}
      action={
        onDownload && (
          <>
            {onOpenWith && <Button onClick={onOpenWith}>Open with…</Button>}
            <Button variant="primary" autoFocus data-pane-focus onClick={onDownload}>
              Download
            </Button>
          </>
        )
      }
    />
  )
}
