import { Bot } from 'lucide-react'

import type { MenuItem } from '@/ui/menu'

import { isShared } from '../account/team-store'
import type { Item } from '../hosts/items'
import { editShare } from './store'

/** What others share with the account is not passed on to agents. */
export function agentItem(item: Item): MenuItem | false {
  if (item.kind === 'unreadable' || isShared((item.kind === 'host' ? item.host : item.folder).teamId))
    return false
  return { label: 'AI agent', icon: Bot, onSelect: () => editShare({ kind: item.kind, id: item.key }) }
}
