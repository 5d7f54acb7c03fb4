import { useState } from 'react'

import { ConfirmDialog } from '@/ui/confirm-dialog'
import { reportFailure } from '@/ui/notices'

import { saveAll, unsavedFiles, unsavedIds } from '@/features/editor/store'
import { allCopies, savedBeside } from '@/features/programs/copies'
import { useSessionStore } from '@/features/session/store'
import { unfinishedCount, unfinishedElsewhere } from '@/features/transfers/store'
import { closeOtherWindows } from '@/features/windows/close-others'
import { parkedUnsavedCount } from '@/features/windows/hand-over'

import { openTabs, type KeptTab } from './kept-tabs'
import {
  describe,
  describeSaves,
  describeWork,
  forwardCount,
  questionAbout,
  type Ending,
} from '../workspace/losses'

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

/**
 * Gives `ask`, which runs a `Closing`. If that would end open work, the person is asked first, and `ask` ends with the
 * question.
 */
export function useClosingQuestion() {
  const [asking, setAsking] = useState<Closing & { title: string; description: string }>()
  // The vault stays open if the person keeps a window for its unsaved text.
  const run = (closing: Closing) => {
    const tabs = openTabs()
    return closeOtherWindows()
      .then(keptWindow => keptWindow ?? closing.run(tabs))
      .catch(reportFailure(closing.failed))
  }
  const ask = (closing: Closing) =>
    questionFor(closing)
      .then(question => (question ? setAsking({ ...closing, ...question }) : run(closing)))
      .catch(reportFailure(closing.failed))
  const unsaved = unsavedIds()
  return {
    ask,
    dialog: asking && (
      <ConfirmDialog
        title={asking.title}
        description={asking.description}
        action={asking.action}
        // After a save the next question may be here already.
        onClose={() => setAsking(now => (now === asking ? undefined : now))}
        onConfirm={() => run(asking)}
        onSave={unsaved.length > 0 ? async () => (await saveAll(unsaved)) && ask(asking) : undefined}
      />
    ),
  }
}

async function questionFor({ warning = '', ...closing }: Closing) {
  const { initialize, getTabs } = useSessionStore.getState()
  // After a reload the tabs are still there, though this page may not have read them yet.
  await initialize()
  const transfersElsewhere = await unfinishedElsewhere()
  const losses = describe(
    {
      transfers: unfinishedCount() + transfersElsewhere,
      files: unsavedFiles(),
      others: parkedUnsavedCount(),
    },
    await describeSaves(allCopies(), { isLocking: true, beside: await savedBeside(allCopies()) }),
    await describeWork(),
    warning,
  )
  return questionAbout(closing, { tabs: getTabs(), forwards: forwardCount(), losses })
}

export const signingOut = {
  action: 'Sign out',
  question: 'Sign out?',
  doing: 'Signing out',
  failed: 'Could not sign out',
}

export const switching = {
  action: 'Switch account',
  question: 'Switch to another account?',
  doing: 'Switching the account',
  failed: 'Could not switch the account',
}
