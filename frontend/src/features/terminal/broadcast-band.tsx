import { Keyboard, Radio } from 'lucide-react'

import { Band } from '@/ui/band'

import { useSessionStore } from '../session/store'
import { includeInBroadcast, toggleBroadcast } from '../session/tab-actions'
import type { Tab } from '../session/types'
import { useAgentOf } from './agent-band'
import { partInBroadcast } from './broadcast'

/** Says where the typing goes, for as long as the tab has a broadcast. */
export function BroadcastBand({ tab }: { tab: Tab }) {
  useAgentOf(tab.sshSessionId ?? '') // an agent's terminal takes no part
  const part = useSessionStore(store => partInBroadcast(tab, store.getPaneRoot(tab.id)))
  if (part === undefined) return null
  return part === 'included' ? (
    <Band
      look="warning"
      icon={Radio}
      actions={{ 'Leave out': () => includeInBroadcast(tab, false), Stop: () => toggleBroadcast(tab) }}
    >
      What you type goes to all panes
    </Band>
  ) : (
    <Band look="quiet" icon={Keyboard} actions={{ Include: () => includeInBroadcast(tab, true) }}>
      This terminal gets only its own typing
    </Band>
  )
}
