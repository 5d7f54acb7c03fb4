import { Info } from 'lucide-react'

import { Band } from '@/ui/band'
import { CutText } from '@/ui/cut-text'
import { reportFailure } from '@/ui/notices'

import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'

/**
 * Says what is odd about a tab's connection, until the person has read it: the host took the password and not the key,
 * or the tab leads to another address than before. Somebody who has just installed a key would otherwise believe that it
 * works, switch passwords off, and be locked out.
 */
export function ConnectionBand({ tab: { id, status, metadata } }: { tab: Tab }) {
  if (status !== 'connected' || !metadata.connectionNotice) return null
  const dismiss = () =>
    void useSessionStore
      .getState()
      .updateTab(id, { metadata: { connectionNotice: null, knownDestination: null } })
      .catch(reportFailure('Could not dismiss the notice'))
  return (
    <Band look="quiet" icon={Info} actions={{ Dismiss: dismiss }}>
      <CutText className="block">{metadata.connectionNotice}</CutText>
    </Band>
  )
}
