import { Folder } from 'lucide-react'
import { useMemo } from 'react'

import { Checkbox } from '@/ui/checkbox'
import { CutText } from '@/ui/cut-text'
import { quietLook } from '@/ui/list-page'
import { TickBox, TickList } from '@/ui/tick-list'
import { counted } from '@/ui/words'

import { ownOf } from '../account/team-store'
import { addressText } from '../hosts/address'
import { HostIcon } from '../hosts/host-icon'
import { itemsIn } from '../hosts/items'
import { foldersOf } from '../hosts/of-vault'
import { useHosts } from '../hosts/store'
import type { Vault } from './rights'

/** Lets the person tick hosts and folders from the top level of their vault. */
export function Choice({
  vault,
  ids,
  onChange,
  onEnter,
}: {
  vault: Vault
  ids: readonly string[]
  onChange: (ids: readonly string[]) => void
  onEnter: () => void
}) {
  const { hosts, folders } = useHosts()
  const items = useMemo(() => {
    const ticked = new Set(ids)
    return itemsIn(
      { hosts: ownOf(hosts.values(), vault), folders: foldersOf(folders, vault), unreadable: [] },
      null,
    ).flatMap(item => ('reason' in item ? [] : { id: item.id, item, isTicked: ticked.has(item.id) }))
  }, [hosts, folders, vault, ids])
  const tick = (items: readonly { id: string }[], isTicked: boolean) => {
    const changed = new Set(items.map(({ id }) => id))
    onChange([...ids.filter(id => !changed.has(id)), ...(isTicked ? changed : [])])
  }
  return (
    <div className="flex min-h-28 flex-col gap-1">
      <Checkbox
        checked={ids.length === items.length || (ids.length > 0 && 'indeterminate')}
        onChange={isTicked => tick(items, isTicked)}
      >
        All
      </Checkbox>
      <TickList
        label="Entries to copy"
        items={items}
        onTick={tick}
        onEnter={onEnter}
        render={({ item, isTicked }, toggle) => {
          const { name } = 'folder' in item ? item.folder : item
          return (
            <div className="grid h-full grid-cols-[32px_16px_minmax(0,1fr)_minmax(0,1fr)] items-center gap-x-2 pr-2">
              <TickBox label={name} isTicked={isTicked} onToggle={toggle} />
              {'folder' in item ? <Folder size={16} aria-hidden /> : <HostIcon os={item.os} />}
              <CutText className="font-medium">{name}</CutText>
              <CutText className={quietLook}>
                {'folder' in item ? counted(item.count, 'host') : addressText(item)}
              </CutText>
            </div>
          )
        }}
      />
    </div>
  )
}
