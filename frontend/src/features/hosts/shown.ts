// The hosts and folders of the vault that the lists show.
import { useMemo } from 'react'

import { liesInVault, useTeamStore } from '../account/team-store'
import { useHosts } from './store'
import type { Folder, Host } from './types'

export const foldersOf = (folders: ReadonlyMap<string, Folder>, teamId: string | null) =>
  new Map([...folders].filter(([, folder]) => liesInVault(folder.teamId, teamId)))

export const shownFolders = () =>
  foldersOf(useHosts.getState().folders, useTeamStore.getState().currentTeamId)

export function useShownFolders() {
  const folders = useHosts(state => state.folders)
  const teamId = useTeamStore(state => state.currentTeamId)
  return useMemo(() => foldersOf(folders, teamId), [folders, teamId])
}

export function useShownHosts() {
  const hosts = useHosts(state => state.hosts)
  const teamId = useTeamStore(state => state.currentTeamId)
  return useMemo(() => {
    const shown: Host[] = []
    hosts.forEach(host => liesInVault(host.teamId, teamId) && shown.push(host))
    return shown
  }, [hosts, teamId])
}
