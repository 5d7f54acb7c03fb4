// Carries a plan out: keys are sealed, then hosts, and one batch writes all rows or none.
import { callCommand, errorText } from '@/bridge'
import type { ScannedKey, SealedKey } from '@/bridge/commands.gen'

import { currentUserId } from '../account/store'
import { ownOf } from '../account/team-store'
import { stickAllForwards } from '../hosts/host-choices'
import { tellOwnChange } from '../hosts/own-changes'
import { hostTable, loadHosts, reopenHosts, useHosts } from '../hosts/store'
import type { HostPayload } from '../hosts/types'
import { announceRecords } from '../records/changes'
import { withRecords } from '../records/lock'
import { batch, eachOf, inserting, requireAccount, sameAccount, sealNew } from '../records/records'
import { loadVault, reopenEntries, useVault } from '../records/vault-store'
import type { Plan, PlannedHost } from './plan'

const keyTable = 'cache_encrypted_keys'

/** Why key files didn't open, by their paths. */
export class KeysRefused extends Error {
  constructor(readonly reasons: ReadonlyMap<string, string>) {
    super(`Nothing was imported: ${reasons.size === 1 ? 'a key' : 'some keys'} could not be read.`)
  }
}

async function sealKeys(
  files: readonly ScannedKey[],
  passphrases: ReadonlyMap<string, string>,
  userId: string,
  teamId: string | null,
) {
  const sealed: SealedKey[] = []
  const entryIds = new Map<string, string>()
  const reasons = new Map<string, string>()
  // The fingerprint of an encrypted PEM file is known only once it is opened here. The vault may have that key already.
  const byFingerprint = new Map(
    ownOf(useVault.getState().entries.values(), teamId).map(entry => [entry.fingerprint, entry.entryId]),
  )
  for (const { path, fileName } of files)
    try {
      const key = await callCommand('ssh_config_seal_key', {
        input: {
          path,
          label: fileName,
          passphrase: passphrases.get(path) || null,
          expectedUserId: userId,
          personalWorkspaceId: userId,
          teamId,
          schemaVersion: 1,
        },
      })
      if (!byFingerprint.has(key.fingerprint)) {
        byFingerprint.set(key.fingerprint, key.id)
        sealed.push(key)
      }
      entryIds.set(path, byFingerprint.get(key.fingerprint)!)
    } catch (failure) {
      reasons.set(path, errorText(failure))
    }
  if (reasons.size > 0) throw new KeysRefused(reasons)
  return { sealed, entryIds }
}

function payloadOf(
  { key, jumps, forwards, ...named }: PlannedHost,
  hostIds: ReadonlyMap<PlannedHost, string>,
  entryIds: ReadonlyMap<string, string>,
): HostPayload {
  return {
    ...named,
    authType: key ? 'publicKey' : 'none',
    sshKeyId: key && ('entryId' in key ? key.entryId : entryIds.get(key.path)),
    jumpHostIds: jumps.map(jump => (typeof jump === 'string' ? jump : hostIds.get(jump)!)),
    portForwards: forwards.map(forward => ({ kind: 'local', id: crypto.randomUUID(), ...forward })),
  }
}

async function openNewRows(keyIds: string[], hostIds: string[]) {
  if (keyIds.length > 0) await reopenEntries('ssh-key', keyIds, [])
  await reopenHosts(hostIds, [])
}

/**
 * The lock covers the sealing too: while a team's key is being replaced, the records could be sealed under a new key
 * that the server then refuses.
 */
export function runImport(
  plan: Plan,
  passphrases: ReadonlyMap<string, string>,
  { teamId, folderId }: { teamId: string | null; folderId: string | null },
) {
  const userId = currentUserId()
  return withRecords(async () => {
    requireAccount(userId, 'importing hosts')
    const paths = new Set(plan.hosts.map(({ key }) => key && 'path' in key && key.path))
    const ids = new Map(plan.hosts.map(host => [host, crypto.randomUUID()]))
    const { keys, hosts } = await sameAccount('importing hosts', async userId => {
      const files = plan.keys.filter(({ path }) => paths.has(path))
      const { sealed, entryIds } = await sealKeys(files, passphrases, userId, teamId)
      const hosts = await eachOf([...ids], 8, async ([host, id]) => ({
        id,
        ...(await sealNew(teamId, hostTable, id, payloadOf(host, ids, entryIds))),
      }))
      return { keys: sealed, hosts }
    })
    await batch([
      ...keys.map(key => inserting(keyTable, key.id, key, { teamId })),
      ...hosts.map(host => inserting(hostTable, host.id, host, { teamId, folderId })),
    ])
    const keyIds = keys.map(({ id }) => id)
    const hostIds = [...ids.values()]
    // The rows are stored by now. If the import still failed, the person would import them a second time.
    await openNewRows(keyIds, hostIds).catch(() => Promise.all([loadVault(), loadHosts()]))
    const { hosts: all } = useHosts.getState()
    await stickAllForwards(hostIds.flatMap(id => all.get(id) ?? []))
    announceRecords('ssh-key', keyIds)
    announceRecords('host', hostIds)
    tellOwnChange('placed', hostIds)
  })
}
