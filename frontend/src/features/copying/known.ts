// What a plan is made from: the records as this window holds them, and what only the database or the back end tells.
import { callCommand } from '@/bridge'
import type { EntryData } from '@/bridge/commands.gen'

import { currentUserId } from '../account/store'
import { useTeamStore } from '../account/team-store'
import { rememberedLogins } from '../hosts/remembered-logins'
import { folderTable, hostTable, useHosts } from '../hosts/store'
import type { Folder, Host } from '../hosts/types'
import { findAll } from '../records/records'
import { readEntry, useVault, type Entry } from '../records/vault-store'
import { recipientsIn } from '../shares/lists'
import { useShares } from '../shares/store'
import { peopleByEmail } from '../transparency/own-keys'

export interface Recipient {
  email: string
  /** The id of the person with that email. Missing while this device doesn't know it. */
  userId?: string | undefined
}

export interface Known {
  hosts: ReadonlyMap<string, Host>
  folders: ReadonlyMap<string, Folder>
  /** Keys and identities. */
  entries: ReadonlyMap<string, Entry>
  /** The folders in which something lies that can't be read. */
  unreadableIn: ReadonlySet<string>
  /** The identities that this device remembers for hosts, by the hosts' ids. */
  logins: ReadonlyMap<string, string>
  /** The people with whom a single entry is shared, by the entry's id. */
  recipients: ReadonlyMap<string, readonly Recipient[]>
  /** The teams whose keys are loaded. */
  openTeams: ReadonlySet<string>
}

export async function readKnown(): Promise<Known> {
  const { hosts, folders, unreadable } = useHosts.getState()
  const [logins, unreadableIn, openTeams, recipients] = await Promise.all([
    rememberedLogins(),
    foldersOf(unreadable.map(({ id }) => id)),
    readOpenTeams(),
    readRecipients(),
  ])
  return { hosts, folders, entries: useVault.getState().entries, unreadableIn, logins, recipients, openTeams }
}

async function foldersOf(ids: readonly string[]): Promise<Set<string>> {
  if (ids.length === 0) return new Set()
  const rows = await Promise.all([findAll(hostTable, ids), findAll(folderTable, ids)])
  return new Set(rows.flat().flatMap(({ folderId, parentId }) => folderId ?? parentId ?? []))
}

/**
 * The signed list of a shared entry has the ids of the people who have its key. Others are so far invited by email
 * only.
 */
async function readRecipients(): Promise<Map<string, Recipient[]>> {
  const { sent } = useShares.getState()
  if (sent.length === 0) return new Map()
  const people = await peopleByEmail(currentUserId())
  return new Map(
    sent.map(({ entryId, shareList, shares }) => {
      const listed = recipientsIn(shareList)
      const userIdOf = (id: string) => listed.find(({ invitationId }) => invitationId === id)?.userId
      return [
        entryId,
        shares.map(({ id, email }) => ({ email, userId: userIdOf(id) ?? people.get(email.toLowerCase()) })),
      ]
    }),
  )
}

async function readOpenTeams(): Promise<Set<string>> {
  const open = new Set<string>()
  for (const { id: teamId } of useTeamStore.getState().teams)
    if (await callCommand('tm_is_team_loaded', { teamId })) open.add(teamId)
  return open
}

// Each change of an entry makes a new object of it, so what was compared once holds for these two.
const compared = new WeakMap<Entry, WeakMap<Entry, boolean>>()

/**
 * Whether the entry that is there holds the same password or private key as the record, and the same certificate if the
 * record has one: a renewed certificate must not be lost where the key lies with an older one.
 */
export async function canReplace(there: Entry, record: Entry): Promise<boolean> {
  const known = compared.get(there)?.get(record)
  if (known !== undefined) return known
  const [found, wanted] = await Promise.all([there, record].map(({ entryId }) => readEntry(entryId, true)))
  const isSame =
    secretOf(found!) === secretOf(wanted!) &&
    (!wanted!.certificate || wanted!.certificate === found!.certificate)
  compared.set(there, (compared.get(there) ?? new WeakMap<Entry, boolean>()).set(record, isSame))
  return isSame
}

const secretOf = ({ password, privateKey, keyHandle }: EntryData) =>
  JSON.stringify([password || '', privateKey || '', keyHandle || ''])
