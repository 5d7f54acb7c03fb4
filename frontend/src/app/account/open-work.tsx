import { useState } from 'react'

import { ConfirmDialog } from '@/ui/confirm-dialog'
import { reportFailure } from '@/ui/notices'
import { counted, listed } from '@/ui/words'

import { useSessionStore } from '@/features/session/store'
import { useTunnels } from '@/features/tunnels/store'
import { closeOtherWindows } from '@/features/windows/close-others'

import { lossesOf } from '../workspace/close-question'

/** Something that closes the vault, in the words of its question. */
export interface Closing {
  /** "Lock" */
  action: string
  /** "Lock the vault?" */
  question: string
  /** "Locking the vault" */
  doing: string
  /** "Could not lock the vault" */
  failed: string
  /** A reason to ask though nothing is open. */
  warning?: string
  run: () => Promise<unknown>
}

/** Asks first when work would end with the vault. */
export function useClosingQuestion() {
  const [asking, setAsking] = useState<Closing & { title: string; description: string }>()
  // A window that is kept for its unsaved text calls it off.
  const run = (closing: Closing) =>
    closeOtherWindows()
      .then(areClosed => areClosed && closing.run())
      .catch(reportFailure(closing.failed))
  return {
    ask(closing: Closing) {
      const question = questionFor(closing)
      if (question) setAsking({ ...closing, ...question })
      else void run(closing)
    },
    dialog: asking && (
      <ConfirmDialog
        title={asking.title}
        description={asking.description}
        action={asking.action}
        onClose={() => setAsking(undefined)}
        onConfirm={() => run(asking)}
      />
    ),
  }
}

function questionFor({ question, doing, warning }: Closing) {
  const tabs = useSessionStore.getState().getTabs()
  const terminals = tabs.filter(tab => tab.type === 'ssh').length
  const forwards = useTunnels.getState().running.flatMap(({ forwards }) => forwards).length
  const open = [
    ...(terminals > 0 ? [counted(terminals, 'open terminal')] : []),
    ...(forwards > 0 ? [counted(forwards, 'port forward')] : []),
  ]
  const losses = [lossesOf(tabs, { isLocking: true }), warning].filter(Boolean).join(' ')
  if (open.length === 0) return losses ? { title: question, description: losses } : undefined
  return {
    title: `Close ${listed(open)}?`,
    description: `${doing} ends everything that runs in them. ${losses}`,
  }
}

export const signingOut = {
  action: 'Sign out',
  question: 'Sign out?',
  doing: 'Signing out',
  failed: 'Could not sign out',
}
