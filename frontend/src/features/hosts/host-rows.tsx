import { Folder as FolderIcon, Star } from 'lucide-react'
import { memo } from 'react'

import { classes } from '@/ui/classes'
import { CutText } from '@/ui/cut-text'
import { LastCell, quietLook, rowLook, TagsCell } from '@/ui/list-page'
import { TimeAgo } from '@/ui/time-ago'
import { dropLook } from '@/ui/use-drop-target'
import { counted } from '@/ui/words'

import { addressText } from './address'
import { HostIcon } from './host-icon'
import type { Item } from './items'
import { useFolderTarget } from './moving'
import type { Folder, Host } from './types'

export const Row = memo(function Row({
  item,
  hostName,
}: {
  item: Exclude<Item, { reason: string }>
  /** What a host is called here. It depends on the other hosts too, so the row can't find it out by itself. */
  hostName: string | undefined
}) {
  return 'folder' in item ? <FolderRow {...item} /> : <HostRow host={item} name={hostName ?? item.name} />
})

function FolderRow({ folder, count }: { folder: Folder; count: number }) {
  return (
    <div {...useFolderTarget(folder.id)} className={classes(rowLook, dropLook)}>
      <FolderIcon size={16} aria-hidden />
      <Name {...folder} />
      <span className={classes(quietLook, 'col-[3/-1] text-right tabular-nums')}>
        {counted(count, 'host')}
      </span>
    </div>
  )
}

function HostRow({ host, name }: { host: Host; name: string }) {
  return (
    <div className={rowLook}>
      <HostIcon os={host.os} />
      <Name {...host} name={name} note={host.share && `from ${host.share.owner}`} />
      <CutText className={classes(quietLook, 'font-terminal')}>{addressText(host)}</CutText>
      <TagsCell tags={host.tags} />
      <LastCell>{host.lastUsedAt ? <TimeAgo time={host.lastUsedAt} /> : ''}</LastCell>
    </div>
  )
}

const Name = ({ name, favorite, note }: { name: string; favorite: boolean; note?: string }) => (
  <span className="flex min-w-0 items-center gap-2">
    <CutText className="font-medium">{name}</CutText>
    {note && <CutText className={quietLook}>{note}</CutText>}
    {favorite && (
      <Star size={12} className="shrink-0" fill="currentColor" role="img" aria-label="Favourite" />
    )}
  </span>
)
