// What leads to the screens of teams and shares, whose scripts are loaded when they are first wanted.
import { Users } from 'lucide-react'
import { lazy, Suspense } from 'react'
import { useParams } from 'react-router'

import { useServerStore } from '@/features/server/store'
import { openSettingsAt } from '@/features/settings/dialog-store'
import { useShares } from '@/features/shares/store'
import { useTeamDetails } from '@/features/teams/store'
import { Button } from '@/ui/button'
import { EmptyState } from '@/ui/empty-state'

import { TeamsFrame } from './frame'

const TeamsPage = lazy(() => import('./teams-page'))
const TeamPage = lazy(() => import('./team-page'))
const Dialogs = lazy(() => import('@/features/shares/dialogs'))

export function useHasInvitations(): boolean {
  const hasTeams = useTeamDetails(({ invitations }) => invitations.length > 0)
  return useShares(({ invitations }) => invitations.length > 0) || hasTeams
}

export function TeamsRoute() {
  const { teamId } = useParams()
  const hasServer = useServerStore(({ accountKind }) => accountKind === 'server')
  if (!hasServer) return <TeamsNeedCloudNotice />
  return <Suspense>{teamId ? <TeamPage key={teamId} teamId={teamId} /> : <TeamsPage />}</Suspense>
}

const TeamsNeedCloudNotice = () => (
  <TeamsFrame title="Teams">
    <EmptyState
      icon={Users}
      title="Teams need a cloud account"
      text="A team shares hosts and keys through a server. This account exists only on this device."
      action={<Button onClick={() => openSettingsAt('account')}>Account settings</Button>}
    />
  </TeamsFrame>
)

export function ShareDialogs() {
  const isWanted = useShares(({ sharing, removing }) => Boolean(sharing ?? removing))
  return <Suspense>{isWanted && <Dialogs />}</Suspense>
}
