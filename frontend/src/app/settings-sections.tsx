import {
  Info,
  Keyboard,
  LockKeyhole,
  Palette,
  ShieldCheck,
  SlidersHorizontal,
  SquareTerminal,
  UserRound,
  Waypoints,
} from 'lucide-react'

import { AccountSection } from '@/features/account/account-settings'
import { SecuritySection } from '@/features/account/security-settings'
import { Appearance } from '@/features/settings/appearance'
import { Behavior } from '@/features/settings/behavior'
import { Keyboard as Shortcuts } from '@/features/settings/keyboard'
import { Privacy } from '@/features/settings/privacy'
import type { SettingsSection } from '@/features/settings/section'
import { Ssh } from '@/features/settings/ssh'
import { Terminal } from '@/features/settings/terminal'
import { Version } from '@/features/settings/version'

import { areas } from './areas'

const startPages = areas.flatMap(({ startPage, label }) => (startPage ? { value: startPage, label } : []))

/** In the order of their list. */
export const settingsSections: SettingsSection[] = [
  { name: 'account', label: 'Account', icon: UserRound, page: AccountSection },
  { name: 'security', label: 'Security', icon: LockKeyhole, page: SecuritySection },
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
  { name: 'version', label: 'Version', icon: Info, page: Version },
  { name: 'privacy', label: 'Privacy', icon: ShieldCheck, page: Privacy },
]
