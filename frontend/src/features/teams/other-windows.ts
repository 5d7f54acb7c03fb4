// The teams as a detached window knows them. Only the main window loads keys and talks to the server.
import { callCommand, emitEventTo, mainWindow } from '@/bridge'

import { currentUserId } from '../account/store'
import { readStoredTeams, type StoredTeam } from './cache'
import { showTeams, shownAs } from './loading'

/** Reads the teams from the cache. A team whose name can't be decrypted is listed too, since its rules hold for connections. */
export async function readTeamsAnew(): Promise<void> {
  const stored = await readStoredTeams(currentUserId())
  showTeams(await Promise.all(stored.map(async team => shownAs(team, await nameOf(team)))))
}

/**
 * The states in which a team didn't open here and this window has told the main window so. The main window then loads
 * the teams again, after which this window reads them again: if it told the same state each time, that would never end.
 */
const told = new Set<string>()

async function nameOf({ id: teamId, wrap, encryptedPayload, payloadNonce }: StoredTeam) {
  const isLoaded = await callCommand('tm_is_team_loaded', { teamId })
  const name = isLoaded
    ? await callCommand('tm_decrypt_team_payload', { teamId, encryptedPayload, payloadNonce }).catch(
        () => undefined,
      )
    : undefined
  const state = `${teamId} ${wrap.tekVersion} ${isLoaded}`
  if (name !== undefined || told.has(state)) return name
  told.add(state)
  await (isLoaded
    ? emitEventTo(mainWindow, 'main-window:adopt-rotated-team-key', { teamId })
    : emitEventTo(mainWindow, 'main-window:reload-teams', null))
  return undefined
}
