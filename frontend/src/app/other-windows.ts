import { errorText, listenEvent } from '@/bridge'
import { useAccount } from '@/features/account/store'
import { loadFingerprints } from '@/features/fingerprints/store'
import { readFoldersAnew, readHostsAnew, useHosts } from '@/features/hosts/store'
import { followRecords, readInOrder } from '@/features/records/changes'
import { readEntriesAnew, useVault } from '@/features/records/vault-store'

/** Keeps this window's hosts, folders, keys, identities and fingerprints like those of the others. */
export const followOtherWindows = () =>
  followRecords({
    host: readHostsAnew,
    folder: readFoldersAnew,
    'ssh-key': ids => readEntriesAnew('ssh-key', ids),
    identity: ids => readEntriesAnew('identity', ids),
    fingerprint: loadFingerprints,
  })

async function readTeams() {
  if (useAccount.getState().account?.server)
    await (await import('@/features/teams/other-windows')).readTeamsAnew()
}

/** Reads the teams anew in a detached window, each time that they have changed. */
export const followTeams = () =>
  listenEvent('teams-changed', () => {
    readInOrder(readTeams).catch(failure => console.error('[Teams] Could not read the teams:', failure))
  })

/** For a detached window: the main one has opened every record, so they only have to be read. */
export const readWhatIsOpen = () =>
  readInOrder(async () => {
    // Teams first: nobody may connect to a team's host before its policy is known.
    await readTeams()
    await Promise.all([
      readHostsAnew(),
      readFoldersAnew(),
      readEntriesAnew('ssh-key'),
      readEntriesAnew('identity'),
    ])
  })
    .then(
      () => ({ status: 'ready' as const }),
      failure => ({ status: 'failed' as const, error: errorText(failure) }),
    )
    .then(outcome => {
      useHosts.setState(outcome)
      useVault.setState(outcome)
    })
