// The recipient's half: what others share is proved to be theirs, wrapped for this account and loaded.
import { callCommand } from '@/bridge'
import type { SignedEntryState, SignedList } from '@/bridge/commands.gen'

import { withRecords } from '../records/lock'
import { query, statement } from '../records/records'
import { listShared, loadShared, type SharedRow } from '../records/shared'
import type { SyncRun } from '../sync/run'
import { noteEmails, prepareKeys, type PersonKeys } from '../transparency/own-keys'
import { reopen, sharedTables } from './entries'
import type { SharedType } from './store'

/** Only an active share has its owner's keys, and what follows them here. */
export interface Received {
  id: string
  status: 'invited' | 'accepted' | 'active'
  entryId: string
  entityType: SharedType
  owner: PersonKeys
  generation: number
  wrappedCek: string
  wrappedCekNonce: string
  shareList: SignedList
  entry: SignedEntryState
  personalWorkspaceId: string | null
}

type Stored = SharedRow & { entryId: string }

export const storedShares = ({ userId }: SyncRun) =>
  query<Stored>('SELECT * FROM cache_shared_entry WHERE "cacheOwnerUserId" = ?1', [userId])

export const isStored = (share: Received, stored: Stored[]) =>
  stored.some(
    ({ shareId, generation, encryptedPayload }) =>
      shareId === share.id &&
      generation === share.generation &&
      encryptedPayload === share.entry?.encryptedPayload,
  )

const deleting = ({ userId }: SyncRun, entryId: string) =>
  statement(
    'DELETE FROM cache_shared_entry WHERE "cacheOwnerUserId" = ?1 AND "entryId" = ?2',
    userId,
    entryId,
  )

/** Verifies what another person shares and stores it. If it is refused, an earlier version stays. */
export async function takeShare(run: SyncRun, share: Received) {
  const { entryId, entityType, owner, generation, entry } = share
  const own = await prepareKeys(run)
  await noteEmails(run, [owner])
  const wrap = await callCommand('share_open_received', {
    input: {
      expectedUserId: run.userId,
      ownerId: owner.userId,
      entryId,
      entryType: entityType,
      generation,
      wrappedCek: share.wrappedCek,
      wrappedCekNonce: share.wrappedCekNonce,
      recipientEncryptedPrivateKey: own.encryptedPrivateKey,
      recipientPrivateKeyNonce: own.privateKeyNonce,
      ownerPublicKey: owner.x25519PublicKey,
      ownerSigningPublicKey: owner.signingPublicKey,
      ownerSignedKeyList: owner.signedKeyList,
      ownerKeyTransparency: owner.keyTransparency,
      shareList: share.shareList,
      entry,
    },
  })
  const row = {
    cacheOwnerUserId: run.userId,
    entryId,
    shareId: share.id,
    ownerUserId: owner.userId,
    ownerName: owner.name ?? null,
    ownerEmail: owner.email,
    entityType,
    generation,
    ...wrap,
    encryptedPayload: entry.encryptedPayload,
    payloadNonce: entry.payloadNonce,
    payloadAad: entry.payloadAad,
    personalWorkspaceId: share.personalWorkspaceId ?? null,
    updatedAt: Date.now(),
  }
  const names = Object.keys(row)
  await withRecords(async () => {
    // What doesn't open, or has the id of another vault's entry, is refused before it is stored.
    await loadShared({ ...row, id: entryId } as unknown as SharedRow)
    await run.write([
      deleting(run, entryId),
      statement(
        `INSERT INTO cache_shared_entry ("${names.join('", "')}") VALUES (${names.map(() => '?')})`,
        ...Object.values(row),
      ),
    ])
    await reopen(entityType, [entryId], [])
  })
}

export const dropShare = (run: SyncRun, { entryId, entityType }: Stored) =>
  withRecords(async () => {
    const wasShown = (await listShared(sharedTables[entityType])).some(({ id }) => id === entryId)
    await run.write([deleting(run, entryId)])
    if (wasShown) await reopen(entityType, [], [entryId])
  })
