// The server's list of shares. One that can't be read costs only itself.
import { exact, record, text, wordOf, type Reader } from '@/bridge/readers'
import type { SignedEntryState } from '@/bridge/commands.gen'

import { withNames, type PersonKeys } from '../transparency/own-keys'
import { sharedTables } from './entries'
import { recipientsIn } from './lists'
import type { Received } from './recipient'
import type { Sent, SharedType } from './store'

const entityType = wordOf(Object.keys(sharedTables) as SharedType[])
const status = wordOf(['invited', 'accepted', 'active'])
const shareList = record<Sent['shareList']>({ list: text, signature: text })

/**
 * Room for thousands of recipients. In a longer list, or in many that are that long, a server could hide values by the
 * million: the window would stand still while they are read.
 */
const longestList = 1_000_000
const longestTogether = 2_000_000

/** The page reads the list of an entry's recipients itself, before the back end has checked the signature. */
const ownShareList: Reader<Sent['shareList']> = value => {
  const signed = shareList(value)
  if (!signed || signed.list.length > longestList) return undefined
  try {
    return recipientsIn(signed).every(({ invitationId }) => text(invitationId)) ? signed : undefined
  } catch {
    return undefined
  }
}

const readShare = record<Sent['shares'][number]>({ id: text, email: text, status })

const readSent = record<Omit<Sent, 'rotationDue'>>({
  entryId: text,
  entityType,
  shareList: ownShareList,
  // All or none: a person who is missing here would drop out of the entry's next list and lose the entry.
  shares: value =>
    Array.isArray(value) && value.every(share => readShare(share)) ? value.map(withNames) : undefined,
}) as Reader<Sent>

const owner: Reader<PersonKeys> = value => {
  const person = record({ userId: text })(value)
  return person && withNames(person as PersonKeys)
}

type Keys = Pick<PersonKeys, 'x25519PublicKey' | 'signingPublicKey'>

const readOffer = record<Pick<Received, 'id' | 'status' | 'entryId' | 'entityType' | 'owner'>>({
  id: text,
  status,
  entryId: text,
  entityType,
  owner,
})

const readSealed = record<
  Pick<Received, 'generation' | 'wrappedCek' | 'wrappedCekNonce' | 'shareList' | 'entry'> & { owner: Keys }
>({
  owner: record<Keys>({ x25519PublicKey: text, signingPublicKey: text }),
  generation: exact,
  wrappedCek: text,
  wrappedCekNonce: text,
  shareList,
  entry: record<SignedEntryState>({
    entryId: text,
    cekVersion: text,
    encryptedCek: text,
    cekNonce: text,
    encryptedPayload: text,
    payloadNonce: text,
    payloadAad: text,
    signature: text,
  }),
})

const readReceived: Reader<Received> = value => {
  const share = readOffer(value)
  return (share?.status === 'active' ? readSealed(share) : share) as Received | undefined
}

const notReadable = "The server's list of shares can't be read."

/** `unreadable` has the ids of received shares, and those of entries that the account shares. */
export function readLists(body: { sent?: unknown; received?: unknown }) {
  const { sent, received } = body
  if (!Array.isArray(sent) || !Array.isArray(received)) throw new Error(notReadable)
  const lengths = sent.map(one => text(one?.shareList?.list)?.length ?? 0).filter(size => size <= longestList)
  if (lengths.reduce((sum, size) => sum + size, 0) > longestTogether) throw new Error(notReadable)
  const unreadable = [
    ...sent.filter(one => !readSent(one)).map(one => one?.entryId),
    ...received.filter(one => !readReceived(one)).map(one => one?.id),
  ].map(id => text(id) ?? '')
  return {
    sent: sent.map(readSent).filter(one => one !== undefined),
    received: received.map(readReceived).filter(one => one !== undefined),
    unreadable,
  }
}
