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

// The editor's code is large and few starts need it.
const BufferView = lazy(() => import('./buffer-view'))

/** An open file, in a tab or in a dialog. */
export function Editor({
  id,
  file,
  title,
  closeButton,
  onDownload,
  onOpenWith,
  wayBack,
  advice = '',
}: {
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
}) {
  const { buffer, failure } = file
  const reason = failure && [reasonOf(failure.text), advice].filter(Boolean).join('. ')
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
        {buffer && (
          <>
            {buffer.form.lineEnding !== 'LF' && (
              <span className="shrink-0 text-sm text-muted-foreground">
                {buffer.form.lineEnding === 'CRLF' ? 'CRLF' : 'Mixed line endings'}
              </span>
            )}
            <IconButton label="Find and replace" shortcut="Ctrl+F" icon={Search} onClick={find} />
            <Button
              variant={file.isDirty ? 'primary' : 'secondary'}
              icon={Save}
              disabled={!file.isDirty}
              busy={file.busy === 'saving'}
              onClick={() => {
                buffer.view.focus()
                void save(id)
              }}
            >
              Save
            </Button>
          </>
        )}
        {closeButton}
      </header>
      {buffer && failure && (
        <Band action={wayBack}>
          <ErrorLine>
            {failure.of === 'saving' ? 'Not saved.' : 'Not loaded again.'} {reason}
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
      {buffer ? (
        <Suspense>
          <BufferView buffer={buffer} finding={finding} onFindClosed={() => setFinding(undefined)} />
        </Suspense>
      ) : failure ? (
        <Unopened
          name={nameOf(file.path)}
          failure={reason!}
          onDownload={onDownload}
          onOpenWith={onOpenWith}
          wayBack={
            wayBack ?? (
              <Button autoFocus data-pane-focus onClick={() => void load(id)}>
                Try again
              </Button>
            )
          }
        />
      ) : (
        <Loading text="Reading the file" />
      )}
    </div>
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

function Unopened({
  name,
  failure,
  onDownload,
  onOpenWith,
  wayBack,
}: {
  name: string
  failure: string
  onDownload: (() => void) | undefined
  onOpenWith: (() => void) | undefined
  wayBack: ReactNode
}) {
  const reason = whyNotEditable(failure)
  if (!reason)
    return <EmptyState icon={CircleAlert} title="Could not read the file" text={failure} action={wayBack} />
  return (
    <EmptyState
      icon={FileX}
      title={
        <>
          <bdi>{name}</bdi> can't be edited here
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
