import { useState } from 'react'

import { ConfirmDialog } from '@/ui/confirm-dialog'
import { reportFailure } from '@/ui/notices'

import { useSessionStore } from '@/features/session/store'
import { closeOtherWindows } from '@/features/windows/close-others'

import { openTabs, type KeptTab } from './kept-tabs'
import { forwardCount, lossesOf, questionAbout, type Ending } from '../workspace/losses'

/** An action that closes the vault, such as locking it, with the texts of the question that comes before. */
export interface Closing extends Ending {
  /** "Lock" */
  action: string
  /** "Could not lock the vault" */
  failed: string
  /** A sentence for the question, which then comes even if nothing is open. */
  warning?: string
  /** Gets the tabs that were open, also those of the other windows, which are closed by then. */
  run: (tabs: KeptTab[]) => Promise<unknown>
}

/** Gives `ask`, which runs a `Closing`. If that would end open work, the person is asked first. */
export function useClosingQuestion() {
  const [asking, setAsking] = useState<Closing & { title: string; description: string }>()
  // The vault stays open if the person keeps a window for its unsaved text.
  const run = (closing: Closing) => {
    const tabs = openTabs()
    return closeOtherWindows()
      .then(keptWindow => keptWindow ?? closing.run(tabs))
      .catch(reportFailure(closing.failed))
  }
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

function questionFor({ warning, ...closing }: Closing) {
  const tabs = useSessionStore.getState().getTabs()
  const losses = [lossesOf(tabs, { isLocking: true }), warning].filter(Boolean).join(' ')
  return questionAbout(closing, { tabs, forwards: forwardCount(), losses })
}

export const signingOut = {
  action: 'Sign out',
  question: 'Sign out?',
  doing: 'Signing out',
  failed: 'Could not sign out',
}
