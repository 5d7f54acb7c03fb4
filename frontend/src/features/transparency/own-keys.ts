// What has to be in place before any other person's key is used.
import { callCommand } from '@/bridge'
import type { KeyTransparencyLookup, SignedKeyList } from '@/bridge/commands.gen'
import { text } from '@/bridge/readers'

import { listMetadata, readMetadata } from '../account/metadata'
import { storingMetadataOnce } from '../records/records'
import { currentServer } from '../server/address'
import type { SyncRun } from '../sync/run'

/** A person's keys as the server hands them out. Nothing in it is believed before the back end has checked it. */
export interface PersonKeys {
  userId: string
  email: string
  name?: string | null
  x25519PublicKey: string
  signingPublicKey: string
  signedKeyList: SignedKeyList | null
  keyTransparency: KeyTransparencyLookup | null
}

/** For people who are shown: an email or a name that is no text counts as missing. */
export const withNames = <T extends { email?: string; name?: string | null }>(person: T): T => ({
  ...person,
  email: text(person.email) ?? '',
  name: text(person.name),
})

/** The account's X25519 key, sealed. */
export interface OwnKey {
  encryptedPrivateKey: string
  privateKeyNonce: string
}

const emailKey = ({ userId }: Pick<SyncRun, 'userId'>, person: string) => `person_email:${userId}:${person}`

/**
 * Stores people's emails, to name those of whom an audit knows only the id. The first email stays: a server that was
 * caught could otherwise have the warning name somebody else.
 */
export const noteEmails = (run: SyncRun, people: readonly Pick<PersonKeys, 'userId' | 'email'>[]) =>
  run
    .write(
      people
        .filter(({ email }) => email)
        .map(({ userId, email }) => storingMetadataOnce(emailKey(run, userId), email)),
    )
    .catch(run.warn('[KT] Could not note who a person is:'))

/** The ids of the people whose emails are known. */
export async function peopleByEmail(userId: string): Promise<Map<string, string>> {
  const prefix = emailKey({ userId }, '')
  return new Map((await listMetadata(prefix)).map(({ key, value }) => [value, key.slice(prefix.length)]))
}

export const knownEmail = (run: SyncRun, person: string) => readMetadata(emailKey(run, person))

const prepared = new WeakMap<SyncRun, Promise<OwnKey>>()

/** Pins the server's log and publishes the account's key list, once for each run, or again if that has failed. */
export function prepareKeys(run: SyncRun): Promise<OwnKey> {
  if (!prepared.has(run)) {
    const own = pinLog(run).then(() => publishKeyList(run))
    own.catch(() => prepared.delete(run))
    prepared.set(run, own)
  }
  return prepared.get(run)!
}

async function pinLog(run: SyncRun) {
  // The log of velith Cloud is built into the program.
  if (currentServer()?.mode === 'cloud') return
  const { userId } = run
  let announced
  try {
    announced = (await run.ask<{ keyTransparency?: unknown }>('/api/health')).keyTransparency
  } catch (failure) {
    // Without an answer a pinned log stays. If none is pinned yet, this fails: a server that keeps silent about its log
    // would pass for one without.
    if (await callCommand('km_kt_log_pinned', { userId })) return
    throw failure
  }
  await callCommand('km_kt_pin_self_hosted', { userId, announced: announced ?? null })
}

async function publishKeyList(run: SyncRun): Promise<OwnKey> {
  const { encryptedPrivateKey, privateKeyNonce, signedKeyList } = await run.ask<
    OwnKey & { signedKeyList?: unknown }
  >('/api/encryption/data')
  if (typeof encryptedPrivateKey !== 'string' || typeof privateKeyNonce !== 'string')
    throw new Error("The server did not give this account's own key.")
  if (!signedKeyList) {
    const list = await callCommand('km_signed_key_list', {
      userId: run.userId,
      encryptedX25519PrivateKey: encryptedPrivateKey,
      x25519PrivateKeyNonce: privateKeyNonce,
    })
    await run.ask('/api/encryption/save-key-list', list)
  }
  return { encryptedPrivateKey, privateKeyNonce }
}
