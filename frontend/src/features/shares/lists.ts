// The owner's signed statement of whom an entry is shared with.
import { callCommand, sha256 } from '@/bridge'
import type { SignedList } from '@/bridge/commands.gen'

import { readMetadata, writeMetadata } from '../account/metadata'
import type { Sealed } from '../records/records'
import type { SyncRun } from '../sync/run'
import type { Sent, Sharing } from './store'

interface Recipient {
  invitationId: string
  userId: string | null
  addressHash: string | null
}

/** White space is Unicode's, as in the back end: `trim` differs in U+0085 and U+FEFF. */
export const addressHash = (email: string) =>
  sha256(
    `velith-share-address-v1|${email.replace(/^\p{White_Space}+|\p{White_Space}+$/gu, '').toLowerCase()}`,
  )

const sign = ({ userId }: SyncRun, list: object, previous?: SignedList) =>
  callCommand('share_sign_list', { input: { expectedUserId: userId, list: JSON.stringify(list), previous } })

/** How a list names the entry's key. */
const wrapHash = ({ encryptedCek, cekNonce }: Sealed) => sha256(`${encryptedCek}|${cekNonce}`)

export const namesKeyOf = async ({ list }: SignedList, row: Sealed) =>
  JSON.parse(list).ownerWrapHash === (await wrapHash(row))

export const firstList = async (run: SyncRun, entry: Sharing, row: Sealed, recipient: Recipient) =>
  sign(run, {
    v: 1,
    ownerId: run.userId,
    ...entry,
    generation: 1,
    seq: 1,
    ownerWrapHash: await wrapHash(row),
    recipients: [recipient],
  })

export const recipientsIn = ({ list }: SignedList): Recipient[] => JSON.parse(list).recipients

/**
 * Changes the list and signs it anew, once the back end has checked the signature of the old list. People who are no
 * longer invited drop out.
 */
export function nextList(
  run: SyncRun,
  { shareList, shares }: Sent,
  change: (recipients: Recipient[]) => Recipient[],
) {
  const list: { seq: number; recipients: Recipient[] } = JSON.parse(shareList.list)
  const live = list.recipients.filter(({ invitationId }) => shares.some(({ id }) => id === invitationId))
  return sign(run, { ...list, seq: list.seq + 1, recipients: change(live) }, shareList)
}

/** A list numbers the entry's key, and each new key has a higher number. This device notes the highest it has seen. */
const newestKey = ({ userId }: SyncRun, entryId: string) => `newest_share_key:${userId}:${entryId}`

const lastKeySeen = async (run: SyncRun, entryId: string) =>
  Number((await readMetadata(newestKey(run, entryId))) ?? 0)

/** Whether the list names a key that has been replaced since, as far as this device knows. */
export async function namesOldKey(run: SyncRun, { list }: SignedList): Promise<boolean> {
  const { entryId, generation } = JSON.parse(list)
  return generation < (await lastKeySeen(run, entryId))
}

/** From now on this device takes no older list of the entry. */
export async function noteList(run: SyncRun, list: SignedList) {
  await callCommand('share_note_list', { input: { expectedUserId: run.userId, list } })
  const { entryId, generation } = JSON.parse(list.list)
  if (generation > (await lastKeySeen(run, entryId)))
    await writeMetadata(newestKey(run, entryId), String(generation))
}
