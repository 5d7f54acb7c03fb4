// Loads the account's teams: from the cache at the start, and from the server whenever they may have changed.
import { callCommand, emitEvent, errorText, isMalformed } from '@/bridge'
import { isAboutDamage, meansFullDisk } from '@/bridge/failure-texts'
import { text } from '@/bridge/readers'
import { toast } from '@/ui/notices'
import { byName, listed } from '@/ui/words'

import { eachOf, requireAccount } from '../records/records'
import { isAtLeast, personalName, teamOf, useTeamStore, vaultName, type Team } from '../account/team-store'
import { withRecordsAlone } from '../records/lock'
import { ensureDeviceAttested } from '../server/device-attestation'
import { ServerError, UnreachableError } from '../server/request'
import { rescuingFrom } from '../sync/lost-team'
import { pauseAfter } from '../sync/pauses'
import { changeRows, reopenTeamRows } from '../sync/rows'
import type { SyncRun } from '../sync/run'
import { readPolicy, readRole, readStoredTeams, removingTeam, type StoredTeam } from './cache'
import { headOf, isRotationDue } from './chain'
import { readInvitation, takeKey } from './invitations'
import { openTeam, pinChain, reopenStoredTeam, storeTeam } from './keys'
import { rotate } from './rotation'
import { useTeamDetails } from './store'
import { Turns } from '../sync/turns'

const unnamed = 'Unnamed team'

/** Anybody can invite anybody, also thousands of times. */
const mostInvitations = 100

/**
 * How many teams that this device has never opened are shown as refused. A server can name thousands, and the window
 * would stand still while they are listed.
 */
const mostStrange = 20

/** Teams whose names look alike are all numbered. None can pass for another one and get the passwords meant for that. */
export function showTeams(teams: Team[]) {
  const alike = Map.groupBy(teams, ({ id, look }) => look ?? id)
  const nameIn = (group: Team[], { id, givenName }: Team) => {
    const ids = group.map(team => team.id).sort()
    return ids.length > 1 ? `${givenName} (${ids.indexOf(id) + 1})` : givenName
  }
  const named = [...alike.values()].flatMap(group =>
    group.map(team => ({ ...team, name: nameIn(group, team) })),
  )
  useTeamStore.setState(({ currentTeamId }) => ({
    teams: named.sort((a, b) => byName(a.name, b.name)),
    currentTeamId: teams.some(({ id }) => id === currentTeamId) ? currentTeamId : null,
  }))
}

/**
 * An admin chooses the team's name. Called like one's own vault, the team could be taken for it, and get passwords that
 * are meant for nobody else.
 */
async function distinctName(name: string): Promise<Pick<Team, 'givenName' | 'look'>> {
  const letters = name.normalize('NFKC').replace(/[\p{DI}\s]+/gu, '')
  if (!letters) return { givenName: unnamed }
  const [look, ownLook] = await callCommand('tm_looks_of_names', { names: [letters, personalName] })
  return { givenName: look === ownLook ? `${personalName} (team)` : name, look }
}

export async function shownAs({ id, role, policy }: StoredTeam, name = ''): Promise<Team> {
  const { givenName, look } = await distinctName(name)
  return { id, name: givenName, givenName, look, role, policy }
}

const noteChain = ({ id, keyChain }: StoredTeam) =>
  useTeamDetails.setState(({ chains }) => ({ chains: { ...chains, [id]: keyChain } }))

/** Needs no server. */
export async function loadTeamsFromCache(userId: string): Promise<void> {
  const teams: Team[] = []
  for (const team of await readStoredTeams(userId)) {
    try {
      const name = await reopenStoredTeam(team)
      // Pins the chain again: velith may have ended after it stored the team, and before it pinned the chain.
      await pinChain(userId, team)
      teams.push(await shownAs(team, name))
      noteChain(team)
    } catch (failure) {
      teams.push({ ...(await shownAs(team)), refusal: errorText(failure) })
    }
  }
  const state = await callCommand('cache_load_local_user_state', { userId }).catch(() => null)
  requireAccount(userId, 'loading the teams')
  useTeamStore.setState({ currentTeamId: state?.lastTeamId ?? null })
  showTeams(teams)
}

interface Served extends Omit<StoredTeam, 'wrap'> {
  inviteStatus: string
  wrap: StoredTeam['wrap'] | null
}

/** Why a team was refused when its record is damaged. It may be the name alone, which an admin can replace. */
export const unreadable = "The server's record of this team can't be read."

/**
 * Why a team isn't accepted. A failure of the connection, the server or the disk says nothing of the team and is thrown
 * on, so that it is tried again.
 */
function refusalIn(failure: unknown): string {
  if (
    meansFullDisk(errorText(failure)) ||
    failure instanceof UnreachableError ||
    (failure instanceof ServerError && failure.status >= 300)
  )
    throw failure
  // A refusal by the back end is a plain text.
  return typeof failure === 'string' && !isMalformed(failure) && !isAboutDamage(failure)
    ? failure
    : unreadable
}

/**
 * Loads and changes the teams during one `SyncRun`, one piece of work at a time: teams that were loaded in the middle
 * of a change of members would be refused for their chain.
 */
export class Teams {
  readonly #turns = new Turns(() => this.#load())
  /** The failed tries to replace a team's key. `seq` is that of the key chain's head at the last one. */
  readonly #rotations = new Map<string, { seq: number; failures: number; notBefore: number }>()

  constructor(readonly run: SyncRun) {}

  /** Loads the teams anew afterwards, however the work ends. */
  readonly change = <T>(work: () => Promise<T>) => this.#turns.change(work)

  readonly loadTeams = () => this.#turns.refresh()

  /** Tries to replace the team's key again, without waiting for the pause after a failure. */
  retryRotation(teamId: string) {
    return this.change(async () => void this.#rotations.delete(teamId))
  }

  async #load() {
    await ensureDeviceAttested(this.run.userId)
    const due = (await this.#takeList()).filter(
      ({ id, role, keyChain }) =>
        isAtLeast(role, 'admin') &&
        isRotationDue(keyChain) &&
        (this.#rotations.get(id)?.notBefore ?? 0) <= performance.now(),
    )
    for (const team of due) await this.#rotate(team)
    if (due.length > 0) await this.#takeList()
  }

  async #rotate(team: StoredTeam) {
    this.run.teamsStamp = undefined
    const failure = await rotate(this.run, team).then(() => undefined, errorText)
    this.run.check()
    useTeamDetails.setState(({ rotationFailures }) => ({
      rotationFailures: { ...rotationFailures, [team.id]: failure },
    }))
    if (failure === undefined) return void this.#rotations.delete(team.id)
    const failures = (this.#rotations.get(team.id)?.failures ?? 0) + 1
    // Each try fetches the team's wrapped keys, and what stops it can last for days.
    const pause = pauseAfter(failures, 600_000)
    const { seq } = headOf(team.keyChain)
    this.#rotations.set(team.id, { seq, failures, notBefore: performance.now() + pause - 10 })
    this.run.after(pause, () => this.loadTeams())
  }

  /** Gives the teams that were verified. */
  async #takeList(): Promise<StoredTeam[]> {
    const { run } = this
    const { stamp, teams } = await run.patiently(timeout =>
      run.ask<{ stamp: number; teams: Served[] }>('/api/teams', undefined, { timeout }),
    )
    if (!Array.isArray(teams)) throw new Error("The server's list of teams can't be read.")
    const served = teams.filter(team => text(team?.id))
    // While the teams' keys change, the missing stamp keeps snapshots from being applied. The missing cursor makes the
    // next pull fetch a whole snapshot.
    run.teamsStamp = run.cursor = undefined
    const stored = await readStoredTeams(run.userId, true)
    // A team whose status can't be read counts as accepted: if it is one of the stored teams, it would be dropped
    // otherwise.
    const accepted = served.filter(({ inviteStatus }) => inviteStatus !== 'pending')

    const verified = []
    let strange = 0
    for (const team of accepted) {
      const before = stored.find(({ id }) => id === team.id)
      if (!before && strange === mostStrange) continue
      try {
        verified.push(await this.#take(team, before))
      } catch (failure) {
        run.check()
        const refusal = refusalIn(failure)
        if (!before) ++strange
        console.warn('[Teams] A team was refused:', team.id, failure)
        this.#show({
          ...(teamOf(team.id) ?? { id: team.id, name: unnamed, givenName: unnamed, role: 'viewer' }),
          refusal,
        })
      }
    }
    // A team without an id may be any of the stored ones, so none is dropped then.
    if (served.length === teams.length)
      for (const { id } of useTeamStore.getState().teams)
        if (!accepted.some(team => team.id === id)) await this.#drop(id)

    const pending = served.filter(({ inviteStatus }) => inviteStatus === 'pending')
    const invitations = await eachOf(pending.slice(0, mostInvitations), 8, ({ id }) =>
      readInvitation(run, id),
    )
    run.check()
    useTeamDetails.setState({ invitations, moreInvitations: pending.length - invitations.length })
    run.teamsStamp = stamp
    emitEvent('teams-changed', null).catch(run.warn('[Teams] Could not tell the other windows:'))
    return verified
  }

  async #take(served: Served, before: StoredTeam | undefined): Promise<StoredTeam> {
    const { run } = this
    const { id, wrap, keyChain, encryptedPayload, payloadNonce } = served
    if (!wrap || !Array.isArray(keyChain)) throw unreadable
    let team = {
      id,
      wrap,
      keyChain,
      encryptedPayload,
      payloadNonce,
      role: readRole(served.role),
      policy: readPolicy(served.policy),
    }
    // The server is asked before the records are locked: while it doesn't answer, nobody could change an entry.
    if (wrap.tekVersion < headOf(keyChain)?.tekVersion)
      team = { ...team, ...(await takeKey(run, id, { anchor: wrap })) }
    return withRecordsAlone(async () => {
      const wasLoaded = await callCommand('tm_is_team_loaded', { teamId: id })
      const name = await openTeam(team)
      await storeTeam(run, team, before)
      if (!wasLoaded) await reopenTeamRows(run, id)
      this.#show(await shownAs(team, name))
      noteChain(team)
      // The next try needs no pause once the chain has changed: whoever stopped the last one may be out of the team, or
      // only its answer was lost and the server has the new key.
      if (this.#rotations.get(id)?.seq !== headOf(team.keyChain).seq) this.#rotations.delete(id)
      return team
    })
  }

  async #drop(teamId: string) {
    let rescued: string[] = []
    await changeRows(this.run, async () => {
      const { statements, names } = await rescuingFrom(this.run, teamId)
      await this.run.write([...statements, ...removingTeam(this.run.userId, teamId)])
      // The key is unloaded only now: if the write fails, as on a full disk, the next try needs it to open the entries
      // again.
      await callCommand('tm_unload_team_key', { teamId })
      rescued = names
    })
    if (rescued.length > 0) {
      const [was, they] = rescued.length === 1 ? ['was', 'It is'] : ['were', 'They are']
      toast.warning(`${listed(rescued.sort(byName))} ${was} not added to ${vaultName(teamId)}`, {
        description: `You are no longer in this team. ${they} in your own vault now.`,
        duration: 15_000,
      })
    }
    showTeams(useTeamStore.getState().teams.filter(({ id }) => id !== teamId))
  }

  #show(team: Team) {
    this.run.check()
    const unnumbered = (team?: Team) => JSON.stringify({ ...team, name: '' })
    if (unnumbered(team) !== unnumbered(teamOf(team.id)))
      showTeams([...useTeamStore.getState().teams.filter(({ id }) => id !== team.id), team])
  }
}

const ofRun = new WeakMap<SyncRun, Teams>()

export function teamsOf(run: SyncRun): Teams {
  if (!ofRun.has(run)) ofRun.set(run, new Teams(run))
  return ofRun.get(run)!
}
