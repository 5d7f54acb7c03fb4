// Decides when to look for updates and to install them. Only a copy of velith that updates itself loads the manager.
import {
  comingUpdate,
  inTurn,
  loadUpdateState,
  reconcilePendingUpdateOnLaunch,
  useUpdates,
  type FindObstacle,
} from './state'

const pollInterval = 30_000
const healthyAfter = 60_000

/** Call it once in each page. */
export function startUpdates(findObstacle: FindObstacle) {
  useUpdates.setState({ findObstacle })
  return Promise.all([loadUpdateState(), reconcilePendingUpdateOnLaunch()]).catch(failure =>
    console.error('[UpdateManager] Failed to load the update state:', failure),
  )
}

async function withManager(what: string, work: (manager: typeof import('./manager')) => Promise<unknown>) {
  try {
    if (await inTurn(async () => useUpdates.getState().bundleType === 'program'))
      await work(await import('./manager'))
  } catch (failure) {
    console.error(`[Protected Layout] ${what}:`, failure)
  }
}

/** Looks after updates while a vault is open. The returned function ends that. */
export function startUpdateWork({ followsNetwork }: { followsNetwork: boolean }): () => void {
  const check = (reason: 'app-start' | 'network-restored' | 'new-day') =>
    void withManager(`Update check failed (${reason})`, manager => manager.runAutomaticUpdateCheck(reason))
  const onOnline = () => check('network-restored')

  const poll = setInterval(() => {
    if (!comingUpdate(useUpdates.getState())?.installScheduled) return check('new-day')
    void withManager('Pending update install failed (safe-point-poll)', manager =>
      manager.installPendingUpdateIfReady(),
    )
  }, pollInterval)
  const confirmation = setTimeout(
    () =>
      withManager('Pending update confirmation failed', manager =>
        manager.confirmPendingUpdateOnHealthyStartup(),
      ),
    healthyAfter,
  )
  if (followsNetwork) addEventListener('online', onOnline)
  check('app-start')
  return () => {
    clearInterval(poll)
    clearTimeout(confirmation)
    removeEventListener('online', onOnline)
  }
}
