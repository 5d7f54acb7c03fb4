import {
  ArrowRightLeft,
  Copy,
  Folder,
  FolderInput,
  FolderOpen,
  Pencil,
  Server,
  Star,
  StarOff,
  Terminal,
  Trash2,
} from 'lucide-react'

import type { MenuEntries, MenuItem } from '@/ui/menu'
import { reportFailure } from '@/ui/notices'
import type { RowAction } from '@/ui/record-list'

import { useTeamStore } from '@/features/account/team-store'
import { agentItem } from '@/features/agents/menu'
import { copyItems } from '@/features/copying/menu'
import { openFiles } from '@/features/files/connect'
import { forwardsOf, startForwards } from '@/features/tunnels/store'
import { canMove, favourFolder } from '@/features/hosts/folders'
import { canChange, hostsAmong, isHost, movableAmong, teamIdOf, type Item } from '@/features/hosts/items'
import { move } from '@/features/hosts/moving'
import { folderChoices } from '@/features/hosts/search'
import { duplicateHost, placeHosts, useHosts } from '@/features/hosts/store'
import type { Host } from '@/features/hosts/types'
import { foldersOf } from '@/features/hosts/of-vault'
import { shareItem } from '@/features/shares/menu'

/** Actions of the page, which its keyboard shortcuts run as well. */
interface Actions {
  open: () => void
  edit: () => void
  remove: () => void
  select: (id: string) => void
}

/** The menu of a row; `chosen` is everything that is selected with it. */
export function rowMenu(item: Item, chosen: readonly Item[], actions: Actions): MenuEntries {
  const removal = {
    label: 'Delete',
    icon: Trash2,
    shortcut: 'Delete',
    danger: true,
    onSelect: actions.remove,
  }
  const moving = moveMenu(chosen)
  const opening = { shortcut: 'Enter', onSelect: actions.open }
  const connecting = { label: 'Connect', icon: Terminal, ...opening }
  const editing = { icon: Pencil, shortcut: 'F2', onSelect: actions.edit }

  const sharing = isHost(item) && shareItem('host', item.id, item.name, item)
  const uses = isHost(item)
    ? [
        connecting,
        openingFiles(item),
        forwardsOf(item).length > 0 && {
          label: 'Start port forwards',
          icon: ArrowRightLeft,
          onSelect: () => void startForwards(item),
        },
      ]
    : ['folder' in item && { label: 'Open', icon: FolderOpen, ...opening }]

  const copying = copyItems(movableAmong(chosen), chosen.map(teamIdOf))
  if (!canChange(chosen))
    return chosen.length > 1
      ? [hostsAmong(chosen).length > 0 && connecting, ...copying]
      : [...uses, 'line', sharing, ...copying, agentItem(item)]
  if (chosen.length > 1)
    return [hostsAmong(chosen).length > 0 && connecting, moving, ...copying, 'line', removal]
  if ('reason' in item) return [removal]
  if ('folder' in item)
    return [
      ...uses,
      { label: 'Rename', ...editing },
      moving,
      ...copying,
      favouring(item.folder.favorite, favorite => favourFolder(item.id, favorite)),
      agentItem(item),
      'line',
      removal,
    ]
  const duplicate = () =>
    duplicateHost(item.id).then(({ id }) => actions.select(id), reportFailure('Could not duplicate the host'))
  return [
    ...uses,
    { label: 'Edit', ...editing },
    { label: 'Duplicate', icon: Copy, onSelect: () => void duplicate() },
    sharing,
    moving,
    ...copying,
    favouring(item.favorite, favorite => placeHosts([item.id], { favorite })),
    agentItem(item),
    'line',
    removal,
  ]
}

export const openingFiles = (host: Host): RowAction & MenuItem => ({
  label: 'Open files',
  icon: FolderOpen,
  shortcut: 'Ctrl+Enter',
  onSelect: () => void openFiles(host).catch(reportFailure('Could not open the files')),
})

const favouring = (isFavourite: boolean, change: (favorite: boolean) => Promise<void>): MenuItem => ({
  label: isFavourite ? 'Remove from favourites' : 'Favourite',
  icon: isFavourite ? StarOff : Star,
  onSelect: () => void change(!isFavourite).catch(reportFailure('Could not change the favourites')),
})

/** False when the chosen rows can't be moved anywhere. */
function moveMenu(chosen: readonly Item[]): MenuItem | false {
  const ids = movableAmong(chosen)
  const folderIds = movableAmong(chosen.filter(item => 'folder' in item))
  const parents = new Set(
    chosen.map(item => ('folder' in item ? item.folder.parentId : isHost(item) && item.folderId)),
  )
  const folders = foldersOf(useHosts.getState().folders, useTeamStore.getState().currentTeamId)
  const items = [{ value: null, label: 'Hosts', disabled: false }, ...folderChoices(folders)]
    .filter(({ value }) => canMove(folderIds, value) && !(parents.size === 1 && parents.has(value)))
    .map(({ value, label, disabled }) => ({
      ...{ label, disabled, icon: value ? Folder : Server },
      onSelect: () => move(ids, value),
    }))
  return ids.length > 0 && items.length > 0 && { label: 'Move to folder', icon: FolderInput, items }
}
