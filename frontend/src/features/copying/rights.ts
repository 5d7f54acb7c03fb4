// Who may copy or move entries out of a vault and into another. A vault is a team's id, or null for one's own.
import {
  canCopyFrom,
  canWrite,
  isShared,
  teamOf,
  useTeamStore,
  vaultName,
  type Team,
} from '../account/team-store'

export type Vault = string | null

/** A team that this device can't verify is neither source nor target. */
const whyNotTrusted = (team: Team | undefined) => {
  if (!team) return 'You are no longer in this team.'
  return team.refusal && 'This team could not be verified.'
}

/** Why entries of this vault may not be copied elsewhere, or not moved. */
export function whyNotOutOf(vault: string | null | undefined, isMove: boolean): string | undefined {
  if (!vault) return undefined
  if (isShared(vault)) return 'Somebody else shares it with you.'
  const team = teamOf(vault)
  const refusal = whyNotTrusted(team)
  if (refusal || !team) return refusal
  if (!team.policy) return 'What this team allows is not known yet.'
  if (!canCopyFrom(team)) return `${team.name} doesn't let your role take entries out.`
  if (isMove && !canWrite(vault)) return `Your role in ${team.name} can't change its entries.`
  return undefined
}

export function whyNotInto(vault: Vault): string | undefined {
  if (!vault) return undefined
  const refusal = whyNotTrusted(teamOf(vault))
  if (refusal) return refusal
  return canWrite(vault) ? undefined : `Your role in ${vaultName(vault)} can't add entries.`
}

const whyClosed = (vault: Vault, openTeams: ReadonlySet<string>) =>
  vault && !openTeams.has(vault) ? `The key of ${vaultName(vault)} isn't loaded on this device.` : undefined

/** Like `whyNotOutOf` and `whyNotInto`, for work that begins now: that also needs the teams' keys on this device. */
export const whyNotTakeFrom = (vault: Vault, isMove: boolean, openTeams: ReadonlySet<string>) =>
  whyNotOutOf(vault, isMove) ?? whyClosed(vault, openTeams)

export const whyNotAddTo = (vault: Vault, openTeams: ReadonlySet<string>) =>
  whyNotInto(vault) ?? whyClosed(vault, openTeams)

/** The vaults beside this one, one's own first. */
export function otherVaults(vault: Vault): Vault[] {
  const teams = useTeamStore.getState().teams.map(({ id }) => id)
  return [null, ...teams].filter(other => other !== vault)
}
