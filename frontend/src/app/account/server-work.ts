// All that runs in the main window for an account with a server. Its scripts are loaded with the first such account.
import { listenWindowEvent } from '@/bridge'
import { toast } from '@/ui/notices'

import { forgetTeams } from '@/features/account/team-store'
import { forgetDeviceAttestation } from '@/features/server/device-attestation'
import { openSettingsAt } from '@/features/settings/dialog-store'
import { startShares } from '@/features/shares/refresh'
import { useShares } from '@/features/shares/store'
import { startSync, stopSync, syncNow } from '@/features/sync/engine'
import { websocketManager } from '@/features/sync/live'
import { SyncRun } from '@/features/sync/run'
import { runDirectoryTeamWork } from '@/features/teams/directory'
import { teamsOf } from '@/features/teams/loading'
import { followPolicies } from '@/features/teams/policy'
import { useTeamDetails } from '@/features/teams/store'
import { useAudits } from '@/features/transparency/audit-store'
import { exchangeWithDevices, runAudits } from '@/features/transparency/audits'

import { goTo } from '../go-to'

export { initializeSync } from '@/features/sync/engine'
export { loadTeamsFromCache } from '@/features/teams/loading'

const everyQuarterHour = 900_000

/** Starts the sync, teams, shares and audits, once the records are loaded from the cache. */
export async function completeCacheBootstrap(userId: string): Promise<void> {
  const run: SyncRun = new SyncRun(userId, {
    loadTeams: () => teamsOf(run).loadTeams(),
    exchange: content => exchangeWithDevices(run, content),
  })
  await startSync(run)
  if (!run.isCurrent) return

  const shares = startShares(run, () => goTo('/teams'))
  const loadTeams = () =>
    void teamsOf(run).loadTeams().then(syncNow, run.warn('[Teams] Could not load the teams:'))
  const refreshShares = () => void shares.refresh().catch(run.warn('[Shares] Could not read the shares:'))
  const audit = () =>
    void runAudits(run).then(
      isFurther => (isFurther ? syncNow() : undefined),
      run.warn('[KT] Could not audit the log:'),
    )
  const directoryWork = () =>
    void runDirectoryTeamWork(run).catch(run.warn('[Protected Layout] Directory team work failed:'))
  const regularly = () => {
    audit()
    refreshShares()
    run.after(everyQuarterHour, async () => regularly())
  }

  let hasBeenReady = false
  addEventListener('online', refreshShares)
  run.atEnd(
    () => removeEventListener('online', refreshShares),
    followPolicies(),
    // The server doesn't repeat what it announced while the live connection was down, so the shares and the server's
    // log of keys are read again after it.
    websocketManager.onEvent('ready', () => {
      const { last, broken } = useAudits.getState()
      // `broken` names people whose keys the server's log hasn't listed in time. That can also mean that the server
      // couldn't be reached, so the log is asked again.
      if (hasBeenReady || last?.outcome !== 'clean' || broken.length > 0) {
        audit()
        refreshShares()
      }
      hasBeenReady = true
    }),
    websocketManager.onEvent('account:access_changed', () => {
      forgetDeviceAttestation(userId)
      loadTeams()
    }),
    websocketManager.onEvent('account:shares_changed', refreshShares),
    websocketManager.onEvent('org:team_assignments_pending', directoryWork),
    websocketManager.onEvent('org:member_keys_ready', () => {
      tellOfNewColleague()
      directoryWork()
    }),
    ...(['main-window:reload-teams', 'main-window:adopt-rotated-team-key'] as const).map(event => {
      const listening = listenWindowEvent(event, loadTeams)
      return () => listening.then(release => release())
    }),
  )
  regularly()
  directoryWork()
}

export function stop() {
  stopSync()
  forgetTeams()
  useTeamDetails.setState(useTeamDetails.getInitialState())
  useShares.setState(useShares.getInitialState())
  useAudits.setState(useAudits.getInitialState())
}

function tellOfNewColleague() {
  toast.info('Someone in your organization set up velith', {
    id: 'new-colleague', // several become one notice
    description: 'You can add them to teams now.',
    action: { label: 'Open', onClick: () => void openSettingsAt('organization') },
  })
}
