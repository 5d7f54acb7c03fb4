import { ConfirmDialog } from '@/ui/confirm-dialog'

import { remove } from './actions'
import type { Browser } from './browser'
import { FileIcon } from './file-icon'
import { countOf, formatCount } from '../sftp/format'
import { asRoot, type Entry } from './side'
import { useFileSessions } from '../sftp/store'

const namesListed = 6

export function DeleteDialog({
  browser,
  entries,
  onClose,
}: {
  browser: Browser
  entries: readonly Entry[]
  onClose: () => void
}) {
  const { side } = browser.getState()
  // The session can become root while the question is open.
  const role = useFileSessions(() => asRoot(side))
  const others = entries.length - namesListed
  return (
    <ConfirmDialog
      title={
        <>
          Delete {countOf(entries.length, 'item')} from <bdi>{side.name}</bdi>
          {role}?
        </>
      }
      description={
        <>
          This can't be undone.
          <span className="mt-3 flex flex-col gap-1 text-card-foreground">
            {entries.slice(0, namesListed).map((entry, place) => (
              <span key={place} className="grid grid-cols-[auto_minmax(0,auto)_1fr] items-center gap-2">
                <FileIcon entry={entry} />
                <bdi className="overflow-hidden text-ellipsis whitespace-pre">{entry.name}</bdi>
                {entry.isDir && (
                  <span className="text-sm whitespace-nowrap text-muted-foreground">
                    with everything in it
                  </span>
                )}
              </span>
            ))}
            {others > 0 && <span className="text-muted-foreground">and {formatCount(others)} more</span>}
          </span>
        </>
      }
      action="Delete"
      // The pane shows how the deletion goes: nobody waits in a dialog for a large folder.
      onConfirm={async () => void remove(browser, entries, role)}
      onClose={onClose}
    />
  )
}
