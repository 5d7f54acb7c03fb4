// The owner's half: inviting, sealing the entry's key for those who accepted, and a new key when somebody has gone.
import { callCommand, errorText } from '@/bridge'
import { meansOlderShareList } from '@/bridge/failure-texts'
import { toast } from '@/ui/notices'

import { deleteMetadata, readMetadata, writeMetadata } from '../account/metadata'
import { find, query } from '../records/records'
import { ServerError } from '../server/request'
import { syncNow } from '../sync/engine'
import type { SyncRun } from '../sync/run'
import { noteEmails, prepareKeys, type PersonKeys } from '../transparency/own-keys'
import { nameOf, renewKey, sharedTables } from './entries'
import { addressHash, firstList, namesKeyOf, namesOldKey, nextList, noteList, recipientsIn } from './lists'
import type { Sent, Sharing } from './store'

export const sharePath = (id: string, step: string) => `/api/shares/${encodeURIComponent(id)}/${step}`

/** This device notes by itself that the entry needs a new key: a server that keeps silent can't prevent it. */
const rekeyNote = ({ userId }: SyncRun, entryId: string) => `rekey_due:${userId}:${entryId}`

export const hasRekeyNote = async (run: SyncRun, entryId: string) =>
  (await readMetadata(rekeyNote(run, entryId))) !== undefined

export async function rowToShare({ entryId, entityType }: Sharing) {
  const row = await find(sharedTables[entityType], entryId)
  if (row.source === 'device')
    throw new Error('This entry is only on this device. Sync it first, in Settings › Sync.')
  return row
}

/** The entry's row, once the server has exactly this version. */
async function syncedRow(run: SyncRun, entry: Sharing) {
  const waiting = () =>
    query(`SELECT 1 FROM sync_queue WHERE "cacheOwnerUserId" = ?1 AND "entityId" = ?2`, [
      run.userId,
      entry.entryId,
    ])
  if ((await waiting()).length > 0) await syncNow()
  const row = await rowToShare(entry)
  if (!row.syncedAt || (await waiting()).length > 0)
    throw new Error('The server does not have this entry yet.')
  return row
}

export async function sendShare(run: SyncRun, entry: Sharing, sent: Sent | undefined, email: string) {
  const row = await syncedRow(run, entry)
  const recipient = { invitationId: crypto.randomUUID(), userId: null, addressHash: await addressHash(email) }
  const shareList = await (sent
    ? nextList(run, sent, others => [...others, recipient])
    : firstList(run, entry, row, recipient))
  await run.ask('/api/shares', { id: recipient.invitationId, ...entry, email, shareList })
  await noteList(run, shareList)
}

export async function endShare(run: SyncRun, sent: Sent, shareId: string) {
  const shareList = await nextList(run, sent, all =>
    all.filter(({ invitationId }) => invitationId !== shareId),
  )
  await writeMetadata(rekeyNote(run, sent.entryId), '1')
  await run.ask(sharePath(shareId, 'end'), { shareList })
  await noteList(run, shareList)
}

/**
 * Notes the server's list, and fails if this device has seen a newer one, as after a server was restored from a backup.
 * If the entry had a new key since then, somebody's share had ended. They may know the key that is back now, so the entry
 * gets another one.
 */
export async function takeList(run: SyncRun, sent: Sent) {
  const { entityType, entryId, shareList } = sent
  await noteList(run, shareList)
  await nextList(run, sent, recipients => recipients).catch(async failure => {
    const hasLeftKey = async () => (await namesOldKey(run, shareList)) || hasRekeyNote(run, entryId)
    if (meansOlderShareList(errorText(failure)) && (await hasLeftKey())) {
      await syncNow() // the old key comes with the server's older version of the entry
      const row = await find(sharedTables[entityType], entryId)
      if (await namesKeyOf(shareList, row)) await renewKey(entityType, entryId)
    }
    throw failure
  })
}

/** What `share_rewrap` and `share_seal_for_recipient` both take. */
async function ownersInput(run: SyncRun, sent: Sent) {
  const own = await prepareKeys(run)
  const { encryptedCek, cekNonce } = await syncedRow(run, sent)
  return {
    expectedUserId: run.userId,
    entryId: sent.entryId,
    entryType: sent.entityType,
    encryptedCek,
    cekNonce,
    ownerEncryptedPrivateKey: own.encryptedPrivateKey,
    ownerPrivateKeyNonce: own.privateKeyNonce,
    currentList: sent.shareList,
    liveInvitationIds: sent.shares.map(({ id }) => id),
  }
}

const recipientOf = (run: SyncRun, shareId: string) =>
  run.ask<PersonKeys>(sharePath(shareId, 'recipient-key'))

/**
 * Gives the entry a new key. Each try makes another one: `share_rewrap` notes a key as shared before the server
 * answers, and refuses to share it again.
 */
export async function rekey(run: SyncRun, sent: Sent) {
  await prepareKeys(run)
  // Refuses a list that is older than one this device has seen, before a key is made that could never be shared.
  await nextList(run, sent, recipients => recipients)
  const recipients = []
  const listed = recipientsIn(sent.shareList)
  for (const { id: shareId, email } of sent.shares.filter(({ status }) => status === 'active')) {
    // Whose account is gone is left out. If that were a failure, the old key would stay in use.
    const person = await recipientOf(run, shareId).catch(failure => {
      if (!(failure instanceof ServerError) || failure.status !== 404) throw failure
    })
    if (!person) continue
    const { userId, x25519PublicKey: publicKey, signedKeyList, keyTransparency } = person
    // If another device has sealed the key for this person, this one doesn't know their email yet.
    if (listed.some(one => one.invitationId === shareId && one.userId === userId))
      await noteEmails(run, [{ userId, email }])
    recipients.push({ shareId, userId, publicKey, signedKeyList, keyTransparency })
  }
  await syncNow()
  await syncedRow(run, sent)
  await renewKey(sent.entityType, sent.entryId)
  const rewrapped = await callCommand('share_rewrap', {
    input: { ...(await ownersInput(run, sent)), recipients },
  })
  await run.ask(`/api/shares/entries/${encodeURIComponent(sent.entryId)}/rewrap`, rewrapped)
  await noteList(run, rewrapped.shareList)
  await deleteMetadata(rekeyNote(run, sent.entryId))
}

/** Seals the entry's key for a person who has accepted. Gives the entry's next list. */
export async function seal(run: SyncRun, sent: Sent, { id, email }: Sent['shares'][number]) {
  const person = await recipientOf(run, id)
  const sealed = await callCommand('share_seal_for_recipient', {
    input: {
      ...(await ownersInput(run, sent)),
      invitationId: id,
      recipientEmail: email,
      recipientUserId: person.userId,
      recipientPublicKey: person.x25519PublicKey,
      recipientSignedKeyList: person.signedKeyList,
      recipientKeyTransparency: person.keyTransparency,
    },
  })
  await noteEmails(run, [{ userId: person.userId, email }]) // the back end has compared it with the one that was typed
  await run.ask(sharePath(id, 'seal'), sealed)
  await noteList(run, sealed.shareList)
  toast.success(`${email} now has ${nameOf(sent.entryId) ?? 'your entry'}`)
  return sealed.shareList
}
