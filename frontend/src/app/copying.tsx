// What joins the dialog about copying to the pages of the window.
import { lazy, Suspense } from 'react'

import { currentUserId } from '@/features/account/store'
import { chooseTeam } from '@/features/account/team-store'
import type { Vault } from '@/features/copying/rights'
import { useCopying } from '@/features/copying/store'
import { openFolder, useHosts } from '@/features/hosts/store'

import { goTo } from './go-to'

const Dialog = lazy(() => import('@/features/copying/dialog'))

export function CopyDialog() {
  const asked = useCopying(({ asked }) => asked)
  return <Suspense>{asked && <Dialog asked={asked} onShow={showEntries} />}</Suspense>
}

/** The navigation state that tells a page which entries to select. */
export interface Shown {
  ids: readonly string[]
}

export const shownIds = (state: unknown): readonly string[] => (state as Shown | null)?.ids ?? []

/** Shows the entries: switches to their vault, and selects them in the folder of the first. */
function showEntries(vault: Vault, ids: readonly string[]) {
  chooseTeam(currentUserId(), vault)
  const { hosts, folders } = useHosts.getState()
  const [first = ''] = ids
  const folder = folders.get(first)
  const state: Shown = { ids }
  if (!folder && !hosts.has(first)) return goTo('/vault', state)
  openFolder(folder ? folder.parentId : hosts.get(first)!.folderId)
  goTo('/hosts', state)
}
