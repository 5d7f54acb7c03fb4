import { Share2, Trash2 } from 'lucide-react'

import type { MenuItem } from '@/ui/menu'

import type { Origin } from '../records/shared'
import { useServerStore } from '../server/store'
import { useShares, type SharedType } from './store'

/** "Share…" for an entry of one's own, "Remove" for one that somebody shares, and nothing for a team's. */
export function shareItem(
  entityType: SharedType,
  entryId: string,
  name: string,
  { teamId, share }: Origin,
): MenuItem | false {
  if (share)
    return {
      label: 'Remove',
      icon: Trash2,
      onSelect: () => useShares.setState({ removing: { ...share, name } }),
    }
  return (
    !teamId &&
    useServerStore.getState().accountKind === 'server' && {
      label: 'Share…',
      icon: Share2,
      onSelect: () => useShares.setState({ sharing: { entryId, entityType } }),
    }
  )
}
