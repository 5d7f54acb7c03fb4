import { KeyRound } from 'lucide-react'

import { Band } from '@/ui/band'
import { CutText } from '@/ui/cut-text'
import { reportFailure } from '@/ui/notices'

import { useSessionStore } from '../session/store'
import type { Tab } from '../session/types'

/**
 * Says that a host took the password and not the key, until the person has read it. Otherwise somebody who has just
 * installed a key would believe that it works, switch passwords off, and be locked out.
 */
export function PasswordBand({ tab: { id, status, metadata } }: { tab: Tab }) {
  if (status !== 'connected' || !metadata.passwordNotice) return null
  const dismiss = () =>
    void useSessionStore
      .getState()
      .updateTab(id, { metadata: { passwordNotice: null } })
      .catch(reportFailure('Could not dismiss the notice'))
  return (
    <Band look="quiet" icon={KeyRound} action="Dismiss" onAction={dismiss}>
      <CutText className="block">{metadata.passwordNotice}</CutText>
    </Band>
  )
}
