import { useState } from 'react'

import { ConfirmDialog } from '@/ui/confirm-dialog'
import { counted, listed } from '@/ui/words'

import { removeRecords } from './folders'
import { byName } from '@/ui/words'
import { useHosts } from './store'

export function DeleteDialog({ ids, onClose }: { ids: string[]; onClose: () => void }) {
  const [question] = useState(() => questionFor(ids))
  const [seen] = useState(() => useHosts.getState().hosts)
  return <ConfirmDialog {...question} onConfirm={() => removeRecords(ids, seen)} onClose={onClose} />
}

function questionFor(ids: string[]) {
  const { hosts, folders } = useHosts.getState()
  const gone = new Set(ids)
  const noun = ids.every(id => hosts.has(id)) ? 'host' : ids.every(id => folders.has(id)) ? 'folder' : 'item'
  const [first = ''] = ids
  const name = (hosts.get(first) ?? folders.get(first))?.name
  const stranded = [...hosts.values()]
    .filter(({ id, jumpHostIds }) => !gone.has(id) && jumpHostIds?.some(jump => gone.has(jump)))
    .map(({ name }) => name)
    .toSorted(byName)
  const isOne = ids.length === 1
  return {
    title: isOne ? (
      <>
        Delete <bdi>{name ?? 'this item'}</bdi>?
      </>
    ) : (
      `Delete ${counted(ids.length, noun)}?`
    ),
    description: [
      ids.some(id => folders.has(id)) && 'What lies in a folder moves one level up.',
      stranded.length > 0 &&
        `${listed(stranded)} ${stranded.length > 1 ? 'connect' : 'connects'} through ${isOne ? 'it' : 'them'} and will need another way.`,
      noun !== 'folder' && "This can't be undone.",
    ]
      .filter(Boolean)
      .join(' '),
    action: `Delete ${noun}${isOne ? '' : 's'}`,
  }
}
