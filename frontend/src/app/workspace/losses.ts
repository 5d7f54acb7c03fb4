// What closing tabs, a window or the vault would end, in the sentences of one question.
import { callCommand } from '@/bridge'
import { counted, listed } from '@/ui/words'

import { getFile, type EditorFile } from '@/features/editor/store'
import { copiesOf, isUnsent, takeOpen, type Copy } from '@/features/programs/copies'
import { isWorking } from '@/features/records/work'
import type { Tab } from '@/features/session/types'
import { nameOf } from '@/features/sftp/paths'
import { isBusy } from '@/features/terminal/busy'
import { useScreens } from '@/features/terminal/screens'
import { unfinishedCount } from '@/features/transfers/store'
import { useTunnels } from '@/features/tunnels/store'

/** An action that ends open work, with the texts of the question that comes before. */
export interface Ending {
  /** "Lock the vault?" */
  question: string
  /** "Locking the vault" */
  doing: string
}

export interface Question {
  title: string
  description: string
}

/** A terminal without a connection has nothing left to end. */
export const isRunning = ({ type, status }: Tab) => type === 'ssh' && status === 'connected'

export const forwardCount = () => useTunnels.getState().running.flatMap(({ forwards }) => forwards).length

/** One question about the terminals, the forwards and all that would be lost; nothing when there is none of it. */
export function questionAbout(
  { question, doing }: Ending,
  { tabs, forwards, losses }: { tabs: readonly Tab[]; forwards: number; losses: string },
): Question | undefined {
  const terminals = tabs.filter(isRunning).length
  const open = [
    ...(terminals > 0 ? [counted(terminals, 'open terminal')] : []),
    ...(forwards > 0 ? [counted(forwards, 'port forward')] : []),
  ]
  if (open.length > 0)
    return {
      title: `Close ${listed(open)}?`,
      description: `${doing} ends everything that runs in ${terminals + forwards === 1 ? 'it' : 'them'}. ${losses}`,
    }
  return losses ? { title: question, description: losses } : undefined
}

/** What closing these terminals would end that somebody may be in the middle of. */
export function describePrograms(panes: readonly Tab[]): string {
  const { screens } = useScreens.getState()
  const isCutOff = (tab: Tab) => {
    const screen = isRunning(tab) && screens[tab.sshSessionId ?? '']
    return screen && isBusy(screen.latestCommand)
  }
  const titles = panes.filter(isCutOff).map(({ title }) => title)
  if (titles.length === 0) return ''
  return `A program still runs in ${listed(titles)}, and what is not saved there will be lost.`
}

/** What closing these tabs and panes would cost, in sentences; nothing when it is harmless. */
export async function lossesOf(panes: readonly Tab[]): Promise<string> {
  const transfers = panes.reduce((sum, { sftpSessionId: id }) => sum + (id ? unfinishedCount(id) : 0), 0)
  return describe(
    { transfers, files: panes.flatMap(({ id }) => getFile(id) ?? []) },
    await describeSaves(
      // An editor's tab can have the same session, and ends no copies.
      panes.flatMap(({ type, sftpSessionId: id }) => (type === 'sftp' && id ? copiesOf(id) : [])),
    ),
  )
}

/** What of the vault's own work would end, and of its agents' if they lose it too. */
export async function describeWork(endsAgents = true): Promise<string> {
  const running = endsAgents ? await callCommand('update_get_runtime_activity_snapshot') : undefined
  const actions = running?.activeAgentActions
  const agents = actions && `${counted(actions, 'action')} of AI agents will end.`
  const own = isWorking() && 'An import or a backup is not finished yet and may be lost.'
  return [own, agents].filter(Boolean).join(' ')
}

/**
 * Names the files that were saved in other programs and aren't on the server, and those that are likely to
 * be saved there again. `beside` lists what was saved under other names.
 */
export async function describeSaves(
  copies: readonly Copy[],
  { isLocking = false, beside = [] }: { isLocking?: boolean; beside?: readonly string[] } = {},
): Promise<string> {
  const unsent = copies.filter(isUnsent)
  const open = await takeOpen(copies)
  const namesOf = (copies: readonly Copy[]) => listed(copies.map(({ remotePath }) => nameOf(remotePath)))
  const fate = isLocking
    ? ' and will be lost'
    : `, and stays on this computer only until you log out: ${listed(unsent.map(({ localPath }) => localPath))}`
  return [
    unsent.length > 0 && `What you saved of ${namesOf(unsent)} is not on the server${fate}.`,
    open.length > 0 &&
      `${namesOf(open)} may still be open in another program. What you save there later won't reach the server.`,
    beside.length > 0 &&
      `What you saved there as ${listed(beside.map(nameOf))} ${isLocking ? 'will be lost' : 'stays only until you log out'}.`,
  ]
    .filter(Boolean)
    .join(' ')
}

/** `others` counts the unsaved texts whose names aren't known here. */
export function describe(
  { transfers = 0, files = [], others = 0 }: { transfers?: number; files?: EditorFile[]; others?: number },
  ...more: string[]
): string {
  const unsaved = files.filter(file => file.isDirty)
  const count = unsaved.length + others
  const texts = count === 1 && unsaved[0] ? nameOf(unsaved[0].path) : counted(count, 'file')
  return [
    transfers > 0 && `${counted(transfers, 'unfinished transfer')} will be cancelled.`,
    count > 0 && `The unsaved changes in ${texts} will be lost.`,
    ...more,
  ]
    .filter(Boolean)
    .join(' ')
}
