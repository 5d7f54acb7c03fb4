import { useState } from 'react'

import { Button } from '@/ui/button'
import { ConfirmDialog } from '@/ui/confirm-dialog'
import { Dialog } from '@/ui/dialog'
import { Field, TextInput } from '@/ui/field'

import { useSubmission } from '@/ui/use-submission'
import { createFolder, hostsThrough, removeFolder, removeHosts, renameFolder, useHosts } from './store'
import type { Folder } from './types'

export function FolderDialog({
  folder,
  parentId,
  onClose,
}: {
  folder: Folder | undefined
  parentId: string | null
  onClose: () => void
}) {
  const [name, setName] = useState(folder?.name ?? '')
  const { busy, error, submit } = useSubmission(onClose)
  const isComplete = name.trim() !== ''
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={folder ? 'Rename folder' : 'New folder'}
      error={error}
      onSubmit={() =>
        isComplete &&
        submit(() => (folder ? renameFolder(folder, name.trim()) : createFolder(name.trim(), parentId)))
      }
      buttons={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" variant="primary" busy={busy} disabled={!isComplete}>
            {folder ? 'Rename' : 'Create folder'}
          </Button>
        </>
      }
    >
      <Field label="Name">
        <TextInput value={name} maxLength={80} onChange={event => setName(event.target.value)} />
      </Field>
    </Dialog>
  )
}

const names = (entries: { name: string }[]) =>
  entries.length > 6
    ? `${entries
        .slice(0, 5)
        .map(({ name }) => name)
        .join(', ')} and ${entries.length - 5} more`
    : entries.map(({ name }) => name).join(', ')

export function DeleteHosts({ ids, onClose }: { ids: string[]; onClose: () => void }) {
  const hosts = useHosts(state => state.hosts)
  const [chosen] = useState(() => ids.flatMap(id => hosts.get(id) ?? []))
  const [through] = useState(() => hostsThrough(ids))
  return (
    <ConfirmDialog
      title={
        chosen.length > 1 ? `Delete ${chosen.length} hosts?` : `Delete ${chosen[0]?.name ?? 'this entry'}?`
      }
      description={
        through.length > 0
          ? `${names(through)} ${through.length > 1 ? 'connect' : 'connects'} through ${chosen.length > 1 ? 'them' : 'it'} and will need another way.`
          : 'This can not be undone.'
      }
      action={chosen.length > 1 ? 'Delete hosts' : 'Delete host'}
      onConfirm={() => removeHosts(ids)}
      onClose={onClose}
    />
  )
}

export function DeleteFolder({ folder, onClose }: { folder: Folder; onClose: () => void }) {
  return (
    <ConfirmDialog
      title={`Delete the folder ${folder.name}?`}
      description="What lies in it moves one level up."
      action="Delete folder"
      onConfirm={() => removeFolder(folder)}
      onClose={onClose}
    />
  )
}
