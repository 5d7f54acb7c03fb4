// The hosts and folders of one vault: a team's, or with null one's own.
import { useMemo } from 'react'

import { liesInVault } from '../account/team-store'
import { useHosts } from './store'
import type { Folder, Host } from './types'

export const foldersOf = (folders: ReadonlyMap<string, Folder>, vault: string | null) =>
  new Map([...folders].filter(([, folder]) => liesInVault(folder.teamId, vault)))

export function useFoldersOf(vault: string | null) {
  const folders = useHosts(state => state.folders)
  return useMemo(() => foldersOf(folders, vault), [folders, vault])
}

export function useHostsOf(vault: string | null) {
  const hosts = useHosts(state => state.hosts)
  return useMemo(() => {
    const found: Host[] = []
    hosts.forEach(host => liesInVault(host.teamId, vault) && found.push(host))
    return found
  }, [hosts, vault])
}
