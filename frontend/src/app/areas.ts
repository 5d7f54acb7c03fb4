import { Fingerprint, FolderOpen, KeyRound, Server, Users, type LucideIcon } from 'lucide-react'
import { lazy, type ComponentType } from 'react'

import { useServerStore, type AccountKind } from '@/features/account/server-stores'
import { FilesPage } from '@/features/files/files-page'
import { HostsPage } from './hosts/hosts-page'
import { VaultPage } from './vault/vault-page'
import type { Settings } from '@/features/settings/settings'
import { TeamsRoute, useHasInvitations } from './teams/routes'

interface KnownArea {
  path: `/${string}`
  label: string
  icon: LucideIcon
  /** The kinds of accounts that have this area. */
  accounts: readonly AccountKind[]
  /** The value of the setting `startPage` with which the window opens on this area. */
  startPage?: Settings['startPage']
  page?: ComponentType
  /** Whether something there waits for the person. */
  useHasNews?: () => boolean
}

export type Area = KnownArea & { page: ComponentType }

const all: AccountKind[] = ['local', 'server']

/** The places of the main window: from here come the sidebar, the routes and the choice of the start page. */
const known: KnownArea[] = [
  { path: '/hosts', label: 'Hosts', icon: Server, accounts: all, startPage: 'hosts', page: HostsPage },
  {
    path: '/fingerprints',
    label: 'Fingerprints',
    icon: Fingerprint,
    accounts: all,
    page: lazy(() => import('./fingerprints/fingerprints-page')),
  },
  { path: '/vault', label: 'Vault', icon: KeyRound, accounts: all, startPage: 'vault', page: VaultPage },
  { path: '/sftp', label: 'SFTP', icon: FolderOpen, accounts: all, startPage: 'sftp', page: FilesPage },
  {
    path: '/teams',
    label: 'Teams',
    icon: Users,
    accounts: ['server'],
    page: TeamsRoute,
    useHasNews: useHasInvitations,
  },
]

/** The areas that have a page. The others are shown nowhere. */
export const areas = known.filter((area): area is Area => area.page !== undefined)

/** The areas that the open account has. */
export function useAreas(): Area[] {
  const kind = useServerStore(({ accountKind }) => accountKind)
  return areas.filter(({ accounts }) => accounts.includes(kind))
}

export const homePath = '/hosts'

export function startPagePath(startPage: unknown): string {
  return areas.find(area => area.startPage === startPage)?.path ?? homePath
}
