// The tabs that a locked vault had open come back with it. Their connections have ended, and are made again only when
// the person asks for them.
import { vaultWasLocked } from '@/bridge/failure-texts'
import { reportFailure } from '@/ui/notices'

import { hostTab } from '@/features/connecting/connector'
import { hasEndedByItself } from '@/features/connecting/lost-tabs'
import { useHosts } from '@/features/hosts/store'
import { agentOf } from '@/features/session/agent-tabs'
import { paneTabIds, rootOf } from '@/features/session/pane-tree'
import { useSessionStore } from '@/features/session/store'
import type { PaneNode, Tab } from '@/features/session/types'

/** A tab with its panes, each as its record was. */
export interface KeptTab {
  name: string | null
  root: PaneNode
  panes: Tab[]
}

let kept: { userId: string; tabs: KeptTab[] } | undefined

const sessions = () => useSessionStore.getState()

/**
 * Those of all windows, without agents' terminals: reconnected, they would be the person's, who hasn't asked for them, and
 * would start port forwards.
 */
export const openTabs = (): KeptTab[] =>
  sessions()
    .getWindows()
    .flatMap(({ tabIds }) => tabIds.flatMap(id => sessions().getTab(id) ?? []))
    .map(tab => ({
      name: tab.panes?.name ?? null,
      root: rootOf(tab),
      panes: paneTabIds(tab)
        .flatMap(id => sessions().getTab(id) ?? [])
        .filter(pane => !agentOf(pane)),
    }))

export const keepTabs = (userId: string, tabs: KeptTab[]) => void (kept = { userId, tabs })

/** Opens the kept tabs in the main window, if they are of this account. */
export function returnTabs(userId: string) {
  const tabs = kept?.userId === userId ? kept.tabs : []
  kept = undefined
  const open = async () => {
    for (const tab of tabs) await openTab(tab)
  }
  open().catch(reportFailure('Could not open the tabs again'))
}

async function openTab({ name, root, panes }: KeptTab) {
  const descriptionOf = (tabId: string) => {
    const pane = panes.find(({ id }) => id === tabId)
    const host = useHosts.getState().hosts.get(pane?.hostId ?? '')
    if (!host || (pane?.type !== 'ssh' && pane?.type !== 'sftp')) return undefined
    const { currentDirectory, localCurrentDirectory, destination, knownDestination } = pane.metadata
    const folders = { currentDirectory, localCurrentDirectory }
    // What had failed before keeps its reason, and what had ended by itself isn't to come back with "Reconnect all".
    const reason = hasEndedByItself(pane) ? null : vaultWasLocked
    const errorMessage = pane.status === 'error' ? pane.metadata.errorMessage : reason
    const places = { ...folders, destination, knownDestination }
    return { ...hostTab(pane.type, host), status: 'error' as const, errorMessage, ...places }
  }
  /** The panes without those whose host is gone, and without those that showed no host. */
  const usable = (node: PaneNode): PaneNode | undefined => {
    if (node.kind === 'leaf') return descriptionOf(node.tabId) && node
    const [first, second] = [usable(node.first), usable(node.second)]
    return first && second ? { ...node, first, second } : (first ?? second)
  }
  const firstOf = (node: PaneNode): string => (node.kind === 'leaf' ? node.tabId : firstOf(node.first))
  /** Splits a pane as `node` was. The pane shows the first one of `node` already. */
  const split = async (node: PaneNode, paneId: string) => {
    if (node.kind === 'leaf') return
    const { first, second, orientation } = node
    const { id } = await sessions().splitPane(paneId, orientation, descriptionOf(firstOf(second))!)
    await split(first, paneId)
    await split(second, id)
  }
  const wanted = usable(root)
  if (!wanted) return
  const { id } = await sessions().createTabBehind(descriptionOf(firstOf(wanted))!)
  await split(wanted, id)
  if (name) await sessions().setPaneName(id, name)
}
