import { Bot } from 'lucide-react'

import type { MenuItem } from '@/ui/menu'

import { isShared } from '../account/team-store'
import { teamIdOf, type Item } from '../hosts/items'
import { editShare } from './store'

/** What others share with the account is not passed on to agents. */
export function agentItem(item: Item): MenuItem | false {
  if ('reason' in item || isShared(teamIdOf(item))) return false
  return {
    label: 'AI agent',
    icon: Bot,
    onSelect: () => editShare({ kind: 'folder' in item ? 'folder' : 'host', id: item.id }),
  }
}
