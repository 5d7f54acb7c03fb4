import { Check } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { useShallow } from 'zustand/react/shallow'

import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { ErrorLine } from '@/ui/error-line'
import { reportFailure } from '@/ui/notices'
import { Spinner } from '@/ui/spinner'

import { timeOf } from '../sftp/format'
import { nameOf } from '../sftp/paths'
import { programName } from './associations'
import { copiesOf, retry, saveAsRoot, stopCopy, useCopies, type Copy } from './copies'

/** A session's files that are open in other programs, and how their saves stand. */
export default function CopiesDialog({ sessionId, onClose }: { sessionId: string; onClose: () => void }) {
  const copies = useCopies(useShallow(() => copiesOf(sessionId)))
  const closeButton = useRef<HTMLButtonElement>(null)
  useEffect(() => void (copies.length === 0 && onClose()), [copies.length])
  // The button that was pressed goes away, so "Done" gets the focus.
  const andFocus = (action: () => void) => () => {
    closeButton.current?.focus()
    action()
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="Open in other programs"
      description="Each save goes to the server, for as long as this tab is open."
      className="w-140!"
      buttons={
        <Button ref={closeButton} autoFocus onClick={onClose}>
          Done
        </Button>
      }
    >
      <ul className="divide-y divide-border rounded-md border border-border">
        {copies.map(copy => (
          <CopyRow key={copy.watchId} copy={copy} andFocus={andFocus} />
        ))}
      </ul>
    </Dialog>
  )
}

/** `andFocus` makes a handler that also moves the focus: the button that was pressed may go away. */
function CopyRow({
  copy: { watchId, remotePath, localPath, programPath, save, hasEnded },
  andFocus,
}: {
  copy: Copy
  andFocus: (action: () => void) => () => void
}) {
  return (
    <li aria-label={nameOf(remotePath)} className="flex flex-col gap-1 px-3 py-2">
      <div className="flex items-center gap-2">
        <div className="min-w-0 grow">
          <bdi title={remotePath} className="block truncate font-medium">
            {nameOf(remotePath)}
          </bdi>
          <span title={programPath} className="block truncate text-sm text-muted-foreground">
            <bdi>{programPath && programName(programPath)}</bdi>
            {hasEnded && ' has ended'}
          </span>
        </div>
        <SaveState save={save} />
        {save?.state === 'failed' && save.needsRoot && (
          <Button onClick={andFocus(() => void saveAsRoot(watchId))}>Save as root</Button>
        )}
        {save?.state === 'failed' && (
          <Button
            variant={save.isOutdated ? 'destructive' : 'primary'}
            onClick={andFocus(() => retry(watchId))}
          >
            {save.isOutdated ? 'Overwrite' : 'Retry'}
          </Button>
        )}
        <Button onClick={andFocus(() => void stopCopy(watchId).catch(reportFailure('Could not stop')))}>
          Stop
        </Button>
      </div>
      {save?.state === 'failed' && (
        <ErrorLine>
          {save.reason}
          <span className="block text-muted-foreground">
            Your text is in <bdi>{localPath}</bdi>
          </span>
        </ErrorLine>
      )}
    </li>
  )
}

function SaveState({ save }: Pick<Copy, 'save'>) {
  return (
    <span role="status" className="mr-1 flex shrink-0 items-center gap-1.5 text-sm tabular-nums">
      {!save && <span className="text-muted-foreground">No save yet</span>}
      {save?.state === 'uploading' && (
        <>
          <Spinner size={14} />
          Uploading
        </>
      )}
      {save?.state === 'saved' && (
        <>
          <Check size={14} className="text-success-mark" aria-hidden />
          Saved {timeOf(new Date(save.at))}
        </>
      )}
      {save?.state === 'failed' && <span className="font-medium">Not on the server</span>}
    </span>
  )
}
