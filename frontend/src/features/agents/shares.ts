// Servers and folders are shared through different commands. The screens treat them alike.
import { callCommand } from '@/bridge'
import type { AgentsSnapshot, FolderLabel, HostLabel, RouteStop } from '@/bridge/commands.gen'
import { memberOf } from '@/bridge/readers'

import { useHosts } from '../hosts/store'
import { applyChange, type ShareTarget } from './store'
import { folderLabel, hostLabel, tellTree } from './tree'
import type { Rights } from './words'

export interface Share {
  name: string
  teamId: string | undefined
  /** Its record is no longer in the vault. */
  isGone: boolean
  isBlocked: boolean
  /** What was set for this very server or folder. */
  own: Rights | undefined
  /** `route` is where the person was told that the server leads now, if they were asked to confirm that. */
  save(rights: Rights, route?: RouteStop[]): Promise<void>
  block(): Promise<void>
  /** Ends its own share, or its block. */
  stop(): Promise<void>
}

/** Whether the record was deleted. One that can't be read, or isn't read yet, is still there. */
function isGone(id: string): boolean {
  const { status, hosts, folders, unreadable } = useHosts.getState()
  return status === 'ready' && !hosts.has(id) && !folders.has(id) && !unreadable.some(row => row.id === id)
}

export const shareOf = (state: AgentsSnapshot, { kind, id }: ShareTarget): Share =>
  kind === 'host' ? hostShare(state, id) : folderShare(state, id)

function hostShare(state: AgentsSnapshot, hostId: string): Share {
  const host = useHosts.getState().hosts.get(hostId)
  const isBlocked = state.blockedHosts.includes(hostId)
  const own = memberOf(state.hosts, hostId)
  const label: HostLabel = host
    ? hostLabel(host)
    : (own?.label ?? { name: 'A deleted server', hostname: '', port: 0 })
  const setBlocked = (blocked: boolean) =>
    applyChange(callCommand('agents_set_host_blocked', { hostId, blocked }))
  const set = async (rights?: Rights, route?: RouteStop[]) => {
    // Sharing a server confirms as whom agents sign in there, which the back end learns with the tree.
    if (rights) await tellTree()
    await applyChange(
      callCommand('agents_set_host_share', { hostId, share: rights ? { ...rights, label } : null, route }),
    )
  }
  return {
    name: label.name,
    teamId: label.teamId,
    isGone: isGone(hostId),
    isBlocked,
    own: isBlocked ? undefined : own,
    save: set,
    block: () => setBlocked(true),
    stop: () => (isBlocked ? setBlocked(false) : set()),
  }
}

function folderShare(state: AgentsSnapshot, folderId: string): Share {
  const folder = useHosts.getState().folders.get(folderId)
  const grant = memberOf(state.folders, folderId)
  const label: FolderLabel = folder ? folderLabel(folder) : (grant?.label ?? { name: 'A deleted folder' })
  const set = async (given?: Rights | { blocked: true }) => {
    // Sharing a folder confirms the servers that the back end knows in it, so the back end gets the current tree first.
    await tellTree()
    await applyChange(
      callCommand('agents_set_folder_grant', { folderId, grant: given ? { ...given, label } : null }),
    )
  }
  return {
    name: label.name,
    teamId: label.teamId,
    isGone: isGone(folderId),
    isBlocked: grant?.blocked ?? false,
    own: grant?.blocked ? undefined : grant,
    save: set,
    block: () => set({ blocked: true }),
    stop: () => set(),
  }
}
