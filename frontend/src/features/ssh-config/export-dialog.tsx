import { useEffect, useState } from 'react'

import { callCommand, errorText, saveText } from '@/bridge'
import type { SshConfigExport } from '@/bridge/commands.gen'
import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { Loading } from '@/ui/empty-state'
import { FieldGroup } from '@/ui/field'
import { toast } from '@/ui/notices'
import { Segments } from '@/ui/segments'
import { useDialogState } from '@/ui/use-dialog-state'
import { byName, counted } from '@/ui/words'

import { folderPath } from '../hosts/folder-tree'
import { useHosts } from '../hosts/store'
import { sameAccount } from '../records/records'

type Scope = 'selected' | 'all'

/** A folder stands for all that lies in it. Without ids, all hosts of the personal vault. */
function hostsFor(ids?: readonly string[]) {
  const { hosts, folders } = useHosts.getState()
  const chosen = ids && new Set(ids)
  return [...hosts.values()]
    .filter(({ teamId }) => !teamId)
    .map(host => ({ host, path: folderPath(folders, host.folderId) }))
    .filter(({ host, path }) => !chosen || [host, ...path].some(({ id }) => chosen.has(id)))
    .map(({ host: { id, name }, path }) => ({ id, name, folder: path.map(folder => folder.name) }))
    .toSorted((a, b) => byName(a.folder.join('/'), b.folder.join('/')) || byName(a.name, b.name))
}

export default function ExportDialog({
  selected,
  onClose,
}: {
  selected: readonly string[]
  onClose: () => void
}) {
  const [lists] = useState(() => ({ selected: hostsFor(selected), all: hostsFor() }))
  const hasChoice = lists.selected.length > 0 && lists.selected.length < lists.all.length
  // The list of hosts always has a row selected, so a single one doesn't mean that only this host is wanted.
  const [scope, setScope] = useState<Scope>(hasChoice && selected.length > 1 ? 'selected' : 'all')
  const [made, setMade] = useState<{ scope: Scope; file: SshConfigExport }>()
  const { saving, error, setError, handleSubmit } = useDialogState({ isOpen: true })

  useEffect(() => {
    let isWanted = true
    const hosts = lists[scope].map(({ id, folder }) => ({ id, folder }))
    setError('')
    sameAccount('exporting hosts', expectedUserId =>
      callCommand('ssh_config_export', { input: { expectedUserId, workspaceName: 'Personal', hosts } }),
    ).then(
      file => isWanted && setMade({ scope, file }),
      failure => {
        if (!isWanted) return
        setMade(undefined)
        setError(`Could not export the hosts. ${errorText(failure)}`)
      },
    )
    return () => void (isWanted = false)
  }, [scope])

  const save = async () => {
    if (made?.scope !== scope || made.file.hosts === 0) return
    const { text, suggestedFileName, hosts } = made.file
    const options = { title: 'Save the SSH configuration', defaultPath: `~/.ssh/${suggestedFileName}` }
    const path = await saveText(text, options)
    if (!path) return
    toast.success(`${counted(hosts, 'host')} exported`, { description: path })
    onClose()
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="Export as an SSH configuration"
      error={error}
      onSubmit={() => handleSubmit(save)}
      buttons={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button autoFocus type="submit" variant="primary" busy={saving} disabled={made?.file.hosts === 0}>
            Save…
          </Button>
        </>
      }
    >
      {hasChoice && (
        <Segments
          label="Which hosts"
          value={scope}
          onChange={setScope}
          options={[
            { value: 'all', label: `All ${lists.all.length} hosts` },
            { value: 'selected', label: counted(lists.selected.length, 'selected host') },
          ]}
        />
      )}
      <div className="flex min-h-24 flex-col gap-3">
        {made ? <Summary file={made.file} /> : !error && <Loading text="Writing the configuration" />}
      </div>
    </Dialog>
  )
}

function Summary({ file: { hosts, outsideJumpHosts, leftOut, unreadable } }: { file: SshConfigExport }) {
  return (
    <>
      <p>
        The file has {counted(hosts, 'host')}
        {outsideJumpHosts > 0 &&
          `, ${outsideJumpHosts} of them because others jump through ${outsideJumpHosts === 1 ? 'it' : 'them'}`}
        .
      </p>
      <p className="text-muted-foreground">
        Passwords, private keys and the hosts' notes stay in the vault. Comments in the file say what to add
        by hand.
      </p>
      {(leftOut.length > 0 || unreadable > 0) && (
        <FieldGroup label="Left out">
          <ul className="wrap-anywhere select-text">
            {leftOut.map(({ name, reason }, i) => (
              <li key={i}>
                <bdi className="font-medium">{name}</bdi>: {reason}
              </li>
            ))}
            {unreadable > 0 && <li>{counted(unreadable, 'host')} that can't be read</li>}
          </ul>
        </FieldGroup>
      )}
    </>
  )
}
