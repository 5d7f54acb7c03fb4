import { Folder as FolderIcon, Star } from 'lucide-react'
import { memo } from 'react'

import { classes } from '@/ui/classes'
import { CutText } from '@/ui/cut-text'
import { LastCell, quietLook, rowLook, TagsCell } from '@/ui/list-page'
import { TimeAgo } from '@/ui/time-ago'
import { dropLook } from '@/ui/use-drop-target'
import { counted } from '@/ui/words'

import { addressText } from './address'
import { fullName } from './full-name'
import { HostIcon } from './host-icon'
import type { Item } from './items'
import { useFolderTarget } from './moving'
import type { Folder, Host } from './types'

export const Row = memo(function Row({
  item,
  isFound,
}: {
  item: Exclude<Item, { reason: string }>
  /** Whether it stands in a search through all folders. */
  isFound: boolean
}) {
  return 'folder' in item ? <FolderRow {...item} /> : <HostRow host={item} isFound={isFound} />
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

function HostRow({ host, isFound }: { host: Host; isFound: boolean }) {
  return (
    <div className={rowLook}>
      <HostIcon os={host.os} />
      <Name
        {...host}
        name={isFound ? fullName(host, true) : host.name}
        note={host.share && `from ${host.share.owner}`}
      />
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
