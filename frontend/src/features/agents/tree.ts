// Only the window knows how hosts and folders are arranged and what they are called, so it tells the back end.
import { callCommand, listenEvent, shell, takingTurns } from '@/bridge'
import type { FolderLabel, HostLabel, TreeFolder, TreeHost } from '@/bridge/commands.gen'
import { memberOf } from '@/bridge/readers'
import { reportFailure, toast } from '@/ui/notices'
import { listed } from '@/ui/words'

import { isShared, teamOf, useTeamStore } from '../account/team-store'
import { ownChangeListeners, type OwnChangeListener } from '../hosts/own-changes'
import { folderPath } from '../hosts/folder-tree'
import { rememberedLogins } from '../hosts/remembered-logins'
import { nameOf, useHosts } from '../hosts/store'
import type { Folder, Host } from '../hosts/types'
import { readInOrder } from '../records/changes'
import { useVault } from '../records/vault-store'
import { openSettingsAt } from '../settings/dialog-store'
import { applyChange, editShare, useAgents } from './store'

const teamLabel = (teamId: string | null | undefined) => teamId && { teamId, teamName: teamOf(teamId)?.name }

export function hostLabel({ name, host, port, username, authType, identityId, teamId }: Host): HostLabel {
  const identity = authType === 'identity' ? useVault.getState().entries.get(identityId ?? '') : undefined
  return {
    name,
    hostname: host,
    port,
    username: identity?.username || username || undefined,
    ...teamLabel(teamId),
  }
}

export const folderLabel = ({ name, teamId }: Folder): FolderLabel => ({ name, ...teamLabel(teamId) })

const hasPort = ({ port }: Host) => Number.isInteger(port) && port >= 1 && port <= 65535

let expected: ReadonlyMap<string, Host> = new Map()

/**
 * Until the next call, these hosts count as they will be after a move: agents are held to the limits of a host's new
 * team before the host is there.
 */
export function expectHosts(hosts: readonly Host[]): Promise<void> {
  expected = new Map(hosts.map(host => [host.id, host]))
  return tellTree()
}

/** The host as the tree has it, if it is in there. */
function hostInTree(
  hosts: ReadonlyMap<string, Host>,
  id: string,
  remembered?: ReadonlyMap<string, string>,
): TreeHost | undefined {
  const host = hosts.get(id) && (expected.get(id) ?? hosts.get(id)!)
  return host && hasPort(host) && !isShared(host.teamId)
    ? { label: hostLabel(host), folderId: host.folderId, signsInAs: userOf(remembered?.get(id)) }
    : undefined
}

const userOf = (identityId = '') => useVault.getState().entries.get(identityId)?.username || undefined

/** The tree as JSON. Of 100,000 hosts it is put together bit by bit, so that the window doesn't stand still. */
async function treeText(
  hosts: ReadonlyMap<string, Host>,
  folders: ReadonlyMap<string, Folder>,
): Promise<string> {
  const turn = takingTurns()
  const remembered = await rememberedLogins()
  const membersOf = async <T>(records: Iterable<[string, T]>, inTree: (record: T, id: string) => unknown) => {
    const members: string[] = []
    for (const [id, record] of records) {
      const value = inTree(record, id)
      if (value) members.push(`${JSON.stringify(id)}:${JSON.stringify(value)}`)
      await turn()
    }
    return `{${members.join()}}`
  }
  const hostTexts = await membersOf(hosts, (_, id) => hostInTree(hosts, id, remembered))
  const folderTexts = await membersOf(folders, ({ name, parentId, teamId }): TreeFolder => ({
    ...{ name, parentId, teamId },
  }))
  return `{"hosts":${hostTexts},"folders":${folderTexts}}`
}

/**
 * For the open account: the tree that the back end was told last, and the hosts that the person has since added or moved.
 * Their sharing with agents is confirmed after the next tree.
 */
let told: { tree: string; placedHosts: Set<string> } | undefined
let telling: Promise<unknown> = Promise.resolve()

/** Without any share the tree means nothing to agents, and of 100,000 hosts it would hold up the window. */
const hasShares = () => {
  const { state } = useAgents.getState()
  return state !== undefined && Object.keys({ ...state.hosts, ...state.folders }).length > 0
}

/** Resolves once the back end has the tree as it is now. One at a time: an older tree must not arrive last. */
export function tellTree(): Promise<void> {
  const turn = telling.then(tell)
  telling = turn.catch(() => {})
  return turn
}

async function tell() {
  const sent = told
  const { state } = useAgents.getState()
  if (!sent || !state || useHosts.getState().status !== 'ready') return
  // While the identities are read anew, as after an import, all remembered logins would seem to have gone.
  if (useVault.getState().status === 'loading') return
  const { hosts, folders } = useHosts.getState()
  // Hosts that the person adds or moves from now on aren't in this tree yet, so they wait for the next one.
  const hostIds = [...sent.placedHosts]
  sent.placedHosts.clear()
  try {
    const text = await treeText(hosts, folders)
    if (text !== sent.tree || !state.treeLoaded) {
      await shell().call('agents_set_tree', `{"tree":${text}}`)
    }
    sent.tree = text
    if (sent !== told) return
    if (hostIds.length > 0) announce(await callCommand('agents_acknowledge_hosts', { hostIds }))
  } catch (failure) {
    for (const id of hostIds) sent.placedHosts.add(id)
    throw failure
  }

  const labels = Object.entries(state.hosts).flatMap(([id, stored]) => {
    const label = hostInTree(hosts, id)?.label
    return label && labelText(label) !== labelText(stored.label) ? [[id, label] as const] : []
  })
  if (labels.length > 0) await callCommand('agents_update_labels', { labels: Object.fromEntries(labels) })
}

/** Tells of the servers that agents can't use any more until the person has confirmed them. */
async function tellOfWaiting() {
  if (!told?.tree) return
  const ids = await callCommand('agents_newly_waiting')
  const waiting = ids.flatMap(id => useHosts.getState().hosts.get(id) ?? [])
  const [first, ...more] = waiting
  if (!first) return
  const isOne = more.length === 0
  toast.info(
    `${listed(waiting.map(nameOf))} ${isOne ? 'waits' : 'wait'} for your word before AI agents may use ${isOne ? 'it' : 'them'}`,
    {
      action: {
        label: 'Show',
        onClick: () => (isOne ? editShare({ kind: 'host', id: first.id }) : void openSettingsAt('ai-agents')),
      },
    },
  )
}

const labelText = (label: object) => JSON.stringify(label, Object.keys(label).sort())

function announce(hostIds: string[]) {
  const [first, ...more] = hostIds
  if (!first) return
  toast.info(
    more.length > 0
      ? `AI agents now reach ${hostIds.length} more servers through their folders`
      : `AI agents now reach ${useHosts.getState().hosts.get(first)?.name ?? 'a server'} through its folder`,
  )
}

const reportTelling = (failure: unknown) =>
  console.error('[Agents] Could not tell the hosts and folders:', failure)

/** The hosts in folders that came there with these records, which the person has created or moved. */
function hostsPlacedWith(placed: ReadonlySet<string>): string[] {
  const { folders: grants = {}, resolved } = useAgents.getState().state ?? {}
  if (Object.keys(grants).length === 0) return []
  const { hosts, folders } = useHosts.getState()
  return [...hosts.values()].flatMap(({ id, folderId }) => {
    if (!folderId || ![{ id }, ...folderPath(folders, folderId)].some(({ id }) => placed.has(id))) return []
    // Whoever moves a folder needn't know which servers somebody else has put into it.
    return placed.has(id) || !memberOf(resolved, id)?.provisional ? id : []
  })
}

/** If the share of a deleted server stayed, agents would still see the server by the name in that share. */
function endShares(hostIds: readonly string[]) {
  for (const hostId of hostIds.filter(id => memberOf(useAgents.getState().state?.hosts, id)))
    applyChange(callCommand('agents_set_host_share', { hostId, share: null })).catch(
      reportFailure('Could not stop sharing the server with AI agents'),
    )
}

const storedLabels = ({ state }: ReturnType<typeof useAgents.getState>) =>
  state &&
  Object.values(state.hosts)
    .map(({ label }) => labelText(label))
    .join()

/** Tells the back end of every change of hosts and folders. Gives the function that ends this. */
export function followTree(): () => void {
  const { placedHosts } = (told = { tree: '', placedHosts: new Set<string>() })
  let timer: ReturnType<typeof setTimeout> | undefined
  const tellSoon = () => {
    timer ??= setTimeout(() => {
      timer = undefined
      if (hasShares()) tellTree().then(tellOfWaiting).catch(reportTelling)
    }, 500)
  }

  const listener: OwnChangeListener = {
    placed(ids) {
      for (const id of hostsPlacedWith(new Set(ids))) placedHosts.add(id)
      tellSoon()
    },
    removed: endShares,
  }
  ownChangeListeners.add(listener)
  // The person has created or moved these hosts or folders in another window. This window reads their records first.
  const listening = listenEvent('hosts-placed', ({ payload }) => {
    void readInOrder(async () => listener.placed(payload))
  })

  // No store of this page shows that another login is remembered for a host.
  const editing = listenEvent('records-changed', ({ payload: { type } }) => {
    if (type === 'host' || type === 'identity') tellSoon()
  })

  const releases = [
    useHosts.subscribe((now, before) => {
      if (now.hosts !== before.hosts || now.folders !== before.folders) tellSoon()
    }),
    useTeamStore.subscribe((now, before) => now.teams !== before.teams && tellSoon()),
    useVault.subscribe((now, before) => now.entries !== before.entries && tellSoon()),
    useAgents.subscribe((now, before) => {
      if (now.state?.treeLoaded === false || storedLabels(now) !== storedLabels(before)) tellSoon()
    }),
  ]
  return () => {
    told = undefined
    clearTimeout(timer)
    ownChangeListeners.delete(listener)
    for (const heard of [listening, editing]) void heard.then(release => release()).catch(() => {})
    for (const release of releases) release()
  }
}
