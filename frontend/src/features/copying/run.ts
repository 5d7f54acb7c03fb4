// Carries a plan out: all of it is sealed and stored in one batch, or nothing.
import { callCommand } from '@/bridge'

import { currentUserId } from '../account/store'
import { expectHosts } from '../agents/tree'
import { copyChoices } from '../hosts/host-choices'
import { tellOwnChange } from '../hosts/own-changes'
import { folderTable, hostTable, loadHosts } from '../hosts/store'
import {
  eachOf,
  findAnywhere,
  inserting,
  moving,
  notingFollower,
  removingFollower,
  resealedFor,
  resealing,
  sealChanged,
  sealNew,
  type Columns,
  type Sealed,
  type SealedRow,
  type Statement,
} from '../records/records'
import { loadVault } from '../records/vault-store'
import { whileWorking } from '../records/work'
import { currentRun } from '../sync/engine'
import { changeRows } from '../sync/rows'
import { moveAgentShares } from './agents'
import type { Adaptation } from './copy-set'
import { takingHostKeys } from './host-keys'
import { keepingOwnLogins } from './own-logins'
import { planCopy, type Plan, type PlannedEntry } from './plan'
import type { Vault } from './rights'

/** Plans again with what is true by now, and refuses when that isn't what the person has agreed to. */
export async function runCopy(agreed: Plan): Promise<Plan> {
  const run = currentRun()
  let done: Plan | undefined
  const work = changeRows(run, async () => {
    const plan = await planCopy(agreed.wish)
    if (plan.refusal) throw new Error(plan.refusal)
    if (termsOf(plan) !== termsOf(agreed))
      throw new Error('Something has changed meanwhile, so nothing was done. Look at it again.')
    const statements = await statementsOf(plan)
    await moveAgentShares(plan)
    await run.write(statements)
    done = plan
  })
  await whileWorking(() => work)
    .catch(failure => {
      if (!done) throw failure
      // The rows are stored, and only reading them has failed. That isn't reported: the person would copy them again.
      return Promise.all([loadVault(), loadHosts()])
    })
    .finally(() =>
      expectHosts([]).catch(failure =>
        console.error('[Copying] Could not tell the agents where the hosts are now:', failure),
      ),
    )
  for (const { table, id, newId, adaptation } of done!.entries)
    if (table === hostTable && id !== newId && !adaptation?.givesSignIn)
      await copyChoices(id, newId).catch(failure =>
        console.error("[Copying] Could not keep this device's choices for a host:", failure),
      )
  tellOwnChange(
    'placed',
    done!.entries.flatMap(({ table, newId }) => (table === hostTable ? newId : [])),
  )
  return done!
}

/**
 * What the person has agreed to: which entries go, which of them move, what is deleted, who will read them, and the
 * remarks.
 */
const termsOf = ({ entries, spare, readers, remarks }: Plan) =>
  JSON.stringify([
    entries.map(({ id, newId }) => `${id} ${id === newId}`).sort(),
    spare.map(({ id }) => id).sort(),
    readers,
    remarks.toSorted(),
  ])

async function statementsOf(plan: Plan): Promise<Statement[]> {
  const rows = await findAnywhere(plan.entries.flatMap(({ id, newId }) => [id, newId]))
  const stored = new Map(rows.map(row => [row.id, row]))
  const moved = plan.entries.filter(({ id, newId }) => id === newId)
  const storing = await eachOf(plan.entries, 8, async entry => {
    const row = stored.get(entry.id)
    const there = stored.get(entry.newId)
    if (!row || (entry.adaptation?.givesSignIn && !there))
      throw new Error(`${entry.name} is no longer there.`)
    if (entry.adaptation?.givesSignIn) return givingSignIn(entry, entry.adaptation, there!)
    return asCopyOf(entry.id, await storingEntry(plan, entry, row))
  })
  return [
    ...storing,
    ...(await takingHostKeys(plan)).map(one => asCopyOf('', one)),
    ...(await keepingOwnLogins(plan)),
    ...plan.spare.flatMap(({ table, id }) => [
      // A folder comes back with whatever was in it.
      ...(table === folderTable ? [] : moved.map(entry => notingFollower(entry.id, id))),
      removingFollower(table, id),
    ]),
  ]
}

/** All else in the other vault's record stays as it is. */
async function givingSignIn(
  { id, newId }: PlannedEntry,
  { idMappings, changes }: Adaptation,
  there: SealedRow,
): Promise<Statement> {
  const { metadata, password = null } = await callCommand('host_get_data', {
    hostId: id,
    includePassword: true,
  })
  const { authType, sshKeyId = '', fido2KeyId = '', identityId = '' } = metadata
  const [key, fido2Key, identity] = [sshKeyId, fido2KeyId, identityId].map(id => idMappings.get(id) ?? null)
  const signIn = { authType, password, sshKeyId: key, fido2KeyId: fido2Key, identityId: identity }
  return resealing(hostTable, newId, await sealChanged(hostTable, there, changes ?? signIn))
}

const asCopyOf = (original: string, one: Statement): Statement =>
  one.change?.operation === 'put' ? { ...one, change: { ...one.change, original } } : one

async function storingEntry(plan: Plan, entry: PlannedEntry, row: SealedRow): Promise<Statement> {
  const { to } = plan.wish
  const { table, id, newId, name, adaptation } = entry
  const sealed = await (adaptation
    ? sealAdapted(entry, adaptation, row, to)
    : sealNew(to, table, newId, { name }))
  const columns = placeOf(plan, entry, row)
  return newId === id
    ? moving(table, row, sealed, to, columns)
    : inserting(table, newId, sealed, { ...columns, teamId: to })
}

/** A team's favourites and order are everybody's, so nobody brings their own. */
function placeOf({ wish: { to, folderId }, newIds }: Plan, { table }: PlannedEntry, row: SealedRow): Columns {
  const favorite = to ? 0 : row.favorite
  const sortOrder = to ? 0 : (row.sortOrder ?? 0)
  if (table === folderTable)
    return { favorite, sortOrder, parentId: newIds.get(row.parentId ?? '') ?? folderId }
  if (table === hostTable)
    return { favorite, sortOrder, folderId: newIds.get(row.folderId ?? '') ?? folderId }
  return { favorite, folder: null }
}

async function sealAdapted(
  { table, newId }: PlannedEntry,
  { idMappings, leavesSignIn, changes }: Adaptation,
  row: SealedRow,
  to: Vault,
): Promise<Sealed> {
  const sealed = await resealedFor(to, table, row, {
    newEntryId: newId,
    idMappings: Object.fromEntries(idMappings),
    onlyMappedIds: true,
    dropHostCredentials: leavesSignIn ? ['password', 'key', 'identity'] : [],
  })
  if (!changes) return sealed
  const place = { id: newId, teamId: to, personalWorkspaceId: to ? null : currentUserId() }
  return sealChanged(table, { ...place, ...sealed }, changes)
}
