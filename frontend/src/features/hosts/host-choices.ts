import { memberOf } from '@/bridge/readers'

import { currentUserId } from '../account/store'
import { changeSetting, useSettingsStore } from '../settings/settings-store'
import type { Host, PortForward } from './types'

type Choices<T> = Record<string, Record<string, T>>

// What this device alone keeps of a host, for the account that is open.

const choiceOf = <T>(all: Choices<T>, hostId: string) => memberOf(memberOf(all, currentUserId()), hostId)

/** Undefined while the host does as the settings say. */
export const sessionLogOf = (hostId: string) => choiceOf(useSettingsStore.getState().hostSessionLogs, hostId)

export async function setSessionLog(hostId: string, choice: 'on' | 'off' | undefined) {
  if (choice === sessionLogOf(hostId)) return
  const { hostSessionLogs } = useSettingsStore.getState()
  await changeSetting('hostSessionLogs', withChoice(hostSessionLogs, hostId, choice))
}

/** What is said of a forward that sticks to its host's terminals. */
export const stickyNote = 'Starts and ends with the terminal'

/** The ids of the forwards that run only while a terminal is open. */
export const stickyForwardsOf = (hostId: string) =>
  choiceOf(useSettingsStore.getState().tunnelStickToSessionByUser, hostId) ?? []

export async function setStickyForwards(hostId: string, ids: string[], routes: ForwardRoutes) {
  await setStickyRoutes(hostId, routes)
  if (ids.join() === stickyForwardsOf(hostId).join()) return
  const all = useSettingsStore.getState().tunnelStickToSessionByUser
  await changeSetting('tunnelStickToSessionByUser', withChoice(all, hostId, ids.length > 0 ? ids : undefined))
}

/** Where forwards lead, by their ids, and the address of their host as `ofHost`. */
export type ForwardRoutes = Record<string, string>

/** Another machine at the host's address would get all that is sent through its forwards. No forward has this id. */
export const ofHost = '@'

/** In the notation of OpenSSH. */
export const forwardRoutes = (
  { host, port }: { host: string; port: number },
  forwards: readonly Pick<PortForward, 'id' | 'localPort' | 'targetHost' | 'targetPort'>[],
): ForwardRoutes =>
  Object.fromEntries([
    ...forwards.map(({ id, localPort, targetHost, targetPort }) => [
      id,
      `${localPort}:${targetHost}:${targetPort}`,
    ]),
    ...(forwards.length > 0 ? [[ofHost, `${host}:${port}`]] : []),
  ])

/**
 * Where the forwards that start with terminals led when the person last chose or started them. By this one sees whether
 * somebody else has changed them since.
 */
export const stickyRoutesOf = (hostId: string) =>
  choiceOf(useSettingsStore.getState().stickyForwardRoutes, hostId) ?? {}

export async function setStickyRoutes(hostId: string, routes: ForwardRoutes) {
  if (JSON.stringify(routes) === JSON.stringify(stickyRoutesOf(hostId))) return
  const all = useSettingsStore.getState().stickyForwardRoutes
  const choice = Object.keys(routes).length > 0 ? routes : undefined
  await changeSetting('stickyForwardRoutes', withChoice(all, hostId, choice))
}

/** Has all forwards of these new hosts start with their terminals, as OpenSSH starts those of its configuration. */
export async function stickAllForwards(hosts: readonly Host[]) {
  const chosen = hosts.filter(({ portForwards }) => portForwards.length > 0)
  if (chosen.length === 0) return
  const { stickyForwardRoutes, tunnelStickToSessionByUser } = useSettingsStore.getState()
  const withAll = <T>(all: Choices<T>, choice: (host: Host) => T) => ({
    ...all,
    [currentUserId()]: {
      ...memberOf(all, currentUserId()),
      ...Object.fromEntries(chosen.map(host => [host.id, choice(host)])),
    },
  })
  const routes = withAll(stickyForwardRoutes, host => forwardRoutes(host, host.portForwards))
  await changeSetting('stickyForwardRoutes', routes)
  const ids = withAll(tunnelStickToSessionByUser, host => host.portForwards.map(({ id }) => id))
  await changeSetting('tunnelStickToSessionByUser', ids)
}

/** Gives a copy of the host the same choices. */
export async function copyChoices(hostId: string, copyId: string) {
  await setSessionLog(copyId, sessionLogOf(hostId))
  await setStickyForwards(copyId, stickyForwardsOf(hostId), stickyRoutesOf(hostId))
}

function withChoice<T>(all: Choices<T>, hostId: string, choice: T | undefined) {
  const userId = currentUserId()
  const { [hostId]: _, ...others } = memberOf(all, userId) ?? {}
  return { ...all, [userId]: choice === undefined ? others : { ...others, [hostId]: choice } }
}
