import { FolderOpen, KeyRound, Server, type LucideIcon } from 'lucide-react'
import type { ComponentType } from 'react'

import { FilesPage } from '@/features/files/files-page'
import { HostsPage } from '@/features/hosts/hosts-page'
import { VaultPage } from '@/features/vault/vault-page'
import type { Settings } from '@/features/settings/settings'

interface KnownArea {
  path: `/${string}`
  label: string
  icon: LucideIcon
  /** Its name among the pages on which the window may open. */
  startPage?: Settings['startPage']
  page?: ComponentType
}

export type Area = KnownArea & { page: ComponentType }

/** The places of the main window: from here come the sidebar, the routes and the choice of the start page. */
const known: KnownArea[] = [
  { path: '/hosts', label: 'Hosts', icon: Server, startPage: 'hosts', page: HostsPage },
  { path: '/vault', label: 'Vault', icon: KeyRound, startPage: 'vault', page: VaultPage },
  { path: '/sftp', label: 'SFTP', icon: FolderOpen, startPage: 'sftp', page: FilesPage },
]

/** Those that have a page. The others stand nowhere. */
export const areas = known.filter((area): area is Area => area.page !== undefined)

export const homePath = '/hosts'

export function startPagePath(startPage: unknown): string {
  return areas.find(area => area.startPage === startPage)?.path ?? homePath
}
