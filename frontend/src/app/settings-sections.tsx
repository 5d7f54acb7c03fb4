import {
  Bot,
  Building2,
  DatabaseBackup,
  FolderCog,
  Info,
  Keyboard,
  LockKeyhole,
  Palette,
  RefreshCw,
  ShieldCheck,
  SlidersHorizontal,
  SquareTerminal,
  UserRound,
  Waypoints,
} from 'lucide-react'
import { lazy, Suspense } from 'react'

import { AccountSection } from './account/account-settings'
import { SecuritySection } from '@/features/account/security-settings'
import { useServerStore } from '@/features/server/store'
import { useHasUnreadReminder } from '@/features/backup/reminder'
import { Appearance } from '@/features/settings/appearance'
import { Behavior } from '@/features/settings/behavior'
import { Keyboard as Shortcuts } from '@/features/settings/keyboard'
import type { SettingsSection } from '@/features/settings/section'
import { Ssh } from '@/features/settings/ssh'
import { Terminal } from '@/features/terminal/terminal-settings'

import { areas } from './areas'
import { Organization } from './teams/organization'

const startPages = areas.flatMap(({ startPage, label }) => (startPage ? { value: startPage, label } : []))

const AuditSettings = lazy(() => import('@/features/transparency/audit-settings'))

function Security() {
  const hasServer = useServerStore(({ accountKind }) => accountKind === 'server')
  return (
    <>
      <SecuritySection />
      {hasServer && (
        <Suspense>
          <AuditSettings />
        </Suspense>
      )}
    </>
  )
}

/** The sections of the settings, in the order in which they are listed. */
const settingsSections: (SettingsSection & { needsServer?: boolean })[] = [
  { name: 'account', label: 'Account', icon: UserRound, page: AccountSection },
  { name: 'security', label: 'Security', icon: LockKeyhole, page: Security },
  { name: 'organization', label: 'Organization', icon: Building2, page: Organization, needsServer: true },
  { name: 'appearance', label: 'Appearance', icon: Palette, page: Appearance },
  {
    name: 'behavior',
    label: 'Behavior',
    icon: SlidersHorizontal,
    page: () => <Behavior startPages={startPages} />,
  },
  { name: 'terminal', label: 'Terminal', icon: SquareTerminal, page: Terminal },
  { name: 'keyboard', label: 'Keyboard', icon: Keyboard, page: Shortcuts },
  { name: 'ssh', label: 'SSH', icon: Waypoints, page: Ssh },
  { name: 'ai-agents', label: 'AI agents', icon: Bot, page: lazy(() => import('@/features/agents/section')) },
  {
    name: 'files',
    label: 'Files',
    icon: FolderCog,
    page: lazy(() => import('@/features/programs/settings')),
  },
  {
    name: 'sync',
    label: 'Sync',
    icon: RefreshCw,
    page: lazy(() => import('@/features/sync/sync-settings')),
    needsServer: true,
  },
  {
    name: 'backup',
    label: 'Backup & import',
    icon: DatabaseBackup,
    page: lazy(() => import('@/features/backup/section')),
    useHasNews: useHasUnreadReminder,
  },
  {
    name: 'version',
    label: 'Version',
    icon: Info,
    page: lazy(() => import('@/features/updates/version-section')),
  },
  {
    name: 'privacy',
    label: 'Privacy',
    icon: ShieldCheck,
    page: lazy(() => import('@/features/updates/privacy-section')),
  },
]

/** The sections that the open account has. */
export function useSettingsSections(): SettingsSection[] {
  const hasServer = useServerStore(({ accountKind }) => accountKind === 'server')
  return settingsSections.filter(({ needsServer }) => hasServer || !needsServer)
}
