import { create } from 'zustand'

import { callCommand, errorText, listenEvent, type Release } from '@/bridge'
import type { Address, ForwardFailure, ForwardSpec, HostTunnels } from '@/bridge/commands.gen'
import { lacksLogin, wasGivenUp, wouldMoveForwards } from '@/bridge/failure-texts'
import { memberOf } from '@/bridge/readers'
import { reportFailure, toast } from '@/ui/notices'

import { useAccount } from '../account/store'
import {
  attend,
  cancelAttempt,
  connectInput,
  questionAfter,
  recordUse,
  type Found,
} from '../connecting/attempts'
import {
  keepLogin,
  questionFor,
  saveLogin,
  type Asked,
  type Login,
  type Question,
} from '../connecting/logins'
import { addressText } from '../hosts/address'
import { addressesTo, destinationText } from '../hosts/route'
import { useHosts } from '../hosts/store'
import type { Host } from '../hosts/types'
import { agentOf } from '../session/agent-tabs'
import { useSessionStore } from '../session/store'
import {
  forwardRoutes,
  ofHost,
  setStickyRoutes,
  stickyForwardsOf,
  stickyRoutesOf,
} from '../hosts/host-choices'

/** How the last start of a host's forwards went. The back end forgets those that did not start. */
export interface Outcome {
  error?: string
  failed: ForwardFailure[]
}

interface Request {
  /** Empty when the host is only to be connected again. */
  forwards: ForwardSpec[]
  /** The terminal session with whose end the forwards stop too. */
  sessionId?: string
  /** Where the host led when the forwards were to start. They don't start if it leads elsewhere after a question. */
  destination?: Address[]
  /** Whether the person has agreed that the host's running forwards move to that destination. */
  mayMove?: boolean
}

/** A start of forwards that waits for somebody to say with what to sign in. */
interface Waiting {
  id: string
  request: Request
  asked: Asked
}

interface Tunnels {
  /** The hosts with forwards, as the back end listed them last. */
  running: HostTunnels[]
  /** The hosts that have been used for forwards, by their ids. They stay until they are removed. */
  used: Record<string, Outcome>
  /** The starts that wait for a sign-in. The person is asked about the first. */
  waiting: readonly Waiting[]
}

const nothing: Tunnels = { running: [], used: {}, waiting: [] }

export const useTunnels = create<Tunnels>(() => nothing)

const set = useTunnels.setState

/**
 * The open questions whether a host's running forwards may move, by the ids of their notices. Several terminals that
 * connect at once share one.
 */
const moves = new Map<string, { hostId: string; answer: Promise<boolean> }>()

/** Takes back the questions about hosts of which no forward runs any more. */
function dropMoves(running: readonly HostTunnels[]) {
  for (const [notice, { hostId }] of moves)
    if (!running.some(host => host.hostId === hostId)) toast.dismiss(notice)
}

/** The starts that are under way: the ids of their hosts by those of their connections. */
const attempts = new Map<string, string>()

useAccount.subscribe((now, before) => {
  if (now.account?.userId === before.account?.userId) return
  set(nothing)
  dropMoves([])
})

/** Lists arrive in the order in which the back end has made them, so the last one is the latest. */
export async function followTunnels(): Promise<Release> {
  const release = await listenEvent('tunnels-changed', ({ payload }) => take(payload))
  await callCommand('tunnel_list').then(take, reportFailure('Could not read the port forwards'))
  return release
}

function take(running: HostTunnels[]) {
  const { used, running: before } = useTunnels.getState()
  const added = running
    .filter(({ hostId }) => !memberOf(used, hostId))
    .map(({ hostId }) => [hostId, { failed: [] }])
  set({ running, used: { ...used, ...Object.fromEntries(added) } })
  dropMoves(running)
  for (const { hostId, state, error } of running)
    if (state === 'lost' && before.some(host => host.hostId === hostId && isUnattended(host)))
      reconnectAsRemembered(hostId, error ?? '').catch(failure =>
        console.error('[Tunnels] Could not look for a remembered login:', failure),
      )
}

/** Whether the back end reconnects this host by itself, with the login that it was connected with. */
const isUnattended = ({ state }: HostTunnels) => state === 'open' || state === 'reconnecting'

/**
 * The back end can't reconnect a host that was moved to a team meanwhile, since the host's login stayed behind. This
 * reconnects it with the login that is remembered for it.
 */
async function reconnectAsRemembered(hostId: string, failure: string) {
  const host = useHosts.getState().hosts.get(hostId)
  if (!host || !lacksLogin(failure)) return
  const { input } = await connectInput(host, '')
  if (input.overrideIdentityId) reconnectHost(host)
}

const noteOutcome = (hostId: string, outcome: Outcome) =>
  set(({ used }) => ({ used: { ...used, [hostId]: outcome } }))

export const forwardsOf = (host: Host): ForwardSpec[] =>
  host.portForwards.map(({ id, name, localPort, targetHost, targetPort }) => ({
    id,
    name,
    localPort,
    targetHost,
    targetPort,
  }))

export const routeText = ({ localPort, targetHost, targetPort }: ForwardSpec) =>
  `${localPort} → ${targetHost.includes(':') ? `[${targetHost}]` : targetHost}:${targetPort}`

/**
 * A running forward that is asked for with other settings is replaced, and whoever is connected through it is cut off.
 * Another name is no reason for that, so the forward is asked for under the one that it runs with.
 */
function asItRuns(hostId: string, forward: ForwardSpec): ForwardSpec {
  const host = useTunnels.getState().running.find(tunnels => tunnels.hostId === hostId)
  const running = host?.forwards.find(({ id }) => id === forward.id)
  return running && routeText(running) === routeText(forward) ? { ...forward, name: running.name } : forward
}

export const isSticky = (host: Host, { id }: ForwardSpec) => stickyForwardsOf(host.id).includes(id)

/**
 * The forwards that lead elsewhere than when this person chose them to start with terminals, since somebody else has
 * changed them or their host's address. In the latter case these are all of them, and `newAddress` is set.
 */
export function changedForwards(host: Host): { forwards: ForwardSpec[]; newAddress?: string } {
  const forwards = forwardsOf(host).filter(forward => isSticky(host, forward))
  const now = forwardRoutes(host, forwards)
  const chosen = stickyRoutesOf(host.id)
  const hasChanged = (key: string) => (memberOf(chosen, key) ?? now[key]) !== now[key]
  if (hasChanged(ofHost)) return { forwards, newAddress: addressText({ ...host, username: '' }) }
  return { forwards: forwards.filter(({ id }) => hasChanged(id)) }
}

const noteRoutes = (host: Host, forwards: ForwardSpec[]) =>
  setStickyRoutes(host.id, { ...stickyRoutesOf(host.id), ...forwardRoutes(host, forwards) })

/**
 * Those that a person has. An agent may open terminals without a question, and forwards that start with them would let
 * it reach what is behind the host.
 */
const terminalsOf = (host: Host) =>
  useSessionStore
    .getState()
    .getTabs()
    .filter(({ type, hostId, status }) => type === 'ssh' && hostId === host.id && status === 'connected')
    .filter(tab => !agentOf(tab))
    .flatMap(({ sshSessionId }) => sshSessionId ?? [])

/** Forwards that stick to terminals can only run while there is a terminal of their host. */
export const canStart = (host: Host, forward: ForwardSpec) =>
  !isSticky(host, forward) || terminalsOf(host).length > 0

export async function startForwards(host: Host, forwards = forwardsOf(host)) {
  const lasting = forwards.filter(forward => !isSticky(host, forward))
  const sticky = forwards.filter(forward => isSticky(host, forward))
  if (!forwards.some(forward => canStart(host, forward)))
    toast.info(`The forwards of ${host.name} start with its terminal`)
  if (lasting.length > 0 && !(await start(host, { forwards: lasting }))) return
  if (sticky.length === 0) return
  await noteRoutes(host, sticky)
  for (const sessionId of terminalsOf(host)) if (!(await start(host, { forwards: sticky, sessionId }))) return
}

/**
 * Starts the forwards that the person chose to start with terminals, for one that has just connected. A forward that
 * somebody else has changed since doesn't start: a band above the terminal offers to start it.
 */
export function startStickyForwards(hostId: string, sessionId: string) {
  const host = useHosts.getState().hosts.get(hostId)
  if (!host) return
  const changed = new Set(changedForwards(host).forwards.map(({ id }) => id))
  const forwards = forwardsOf(host).filter(forward => isSticky(host, forward) && !changed.has(forward.id))
  if (forwards.length === 0) return
  void noteRoutes(host, forwards) // a forward that was chosen in an earlier version has no stored route
  void start(host, { forwards, sessionId })
}

export const reconnectHost = (host: Host) => void start(host, { forwards: [] })

/** Goes on with the start of forwards that waits for this login. Without a login that start is dropped. */
export function answerLogin(login: Login | undefined) {
  const [answered, ...waiting] = useTunnels.getState().waiting
  set({ waiting })
  if (answered && login) void start(login.target, answered.request, login)
}

const isOpen = (id: string) =>
  useTunnels.getState().running.some(({ hostId, state }) => hostId === id && state === 'open')

/** True when the host was reached. What went wrong shows at the host in the list, and in a notice. */
async function start(host: Host, wanted: Request, login?: Login): Promise<boolean> {
  const destination = addressesTo(host, useHosts.getState().hosts)
  const request = { destination, mayMove: false, ...wanted }
  const connectionId = crypto.randomUUID()
  const askForLogin = async (about: Question) => {
    const question = { id: connectionId, request, asked: await questionFor(about) }
    set(({ waiting }) => ({ waiting: [...waiting, question] }))
  }
  const isOther = ({ id }: ForwardFailure) => !request.forwards.some(forward => forward.id === id)
  const otherFailures = () => memberOf(useTunnels.getState().used, host.id)?.failed.filter(isOther) ?? []
  noteOutcome(host.id, { failed: otherFailures() })
  attempts.set(connectionId, host.id)
  let found: Found | undefined
  try {
    if (login) await keepLogin(login)
    found = await connectInput(host, connectionId)
    if (found.lacking && !isOpen(host.id)) {
      await askForLogin({ host: found.lacking, target: host })
      return false
    }
    const forwards = request.forwards.map(forward => asItRuns(host.id, forward))
    const input = { ...found.input, ...request, forwards }
    // The list in the answer can be older than that of the last event, so it isn't used.
    const { failed, opened } = await attend(
      host,
      connectionId,
      () => callCommand('tunnel_start', { input }),
      // Forwards that start with a terminal aren't started by the person, and the terminal tells it anyway.
      request.sessionId ? {} : { passwordServed: toast.info },
    )
    if (failed.length > 0) noteOutcome(host.id, { failed: [...otherFailures(), ...failed] })
    for (const { localPort, message } of failed)
      toast.error(`Could not forward port ${localPort}`, { description: message })
    if (opened) recordUse(host, input.overrideIdentityId)
    if (opened) found.typed.forEach(saveLogin)
    return true
  } catch (failure) {
    const error = errorText(failure)
    if (wasGivenUp(error) || !attempts.has(connectionId)) return false
    if (wouldMoveForwards(error))
      return (await agreesToMove(host, request.destination)) && start(host, { ...request, mayMove: true })
    noteOutcome(host.id, { error, failed: [] })
    const question = questionAfter(host, error, found)
    if (question) await askForLogin(question)
    else reportFailure(`Could not forward ports through ${host.name}`)(failure)
    return false
  } finally {
    attempts.delete(connectionId)
  }
}

/**
 * All forwards of a host share one connection. If somebody else has changed the host's address, those that run would
 * lead to another machine as soon as one more starts.
 */
function agreesToMove({ id, name }: Host, destination: Address[]): Promise<boolean> {
  const address = destinationText(destination)
  const notice = `${id} ${address}`
  const open = moves.get(notice)
  if (open) return open.answer
  const answer = new Promise<boolean>(resolve =>
    toast.warning(`${name} leads to ${address} now`, {
      id: notice,
      description: 'Nothing was started yet, since the port forwards that run would move there too.',
      duration: Infinity,
      action: { label: 'Move them', onClick: () => resolve(true) },
      onDismiss: () => resolve(false),
    }),
  ).finally(() => moves.delete(notice))
  moves.set(notice, { hostId: id, answer })
  return answer
}

export const stopForward = (hostId: string, forwardId: string) =>
  void callCommand('tunnel_stop', { hostEntryId: hostId, forwardId }).catch(
    reportFailure('Could not stop the forward'),
  )

export async function stopHost(hostId: string) {
  for (const [connectionId, id] of attempts) {
    if (id !== hostId) continue
    attempts.delete(connectionId)
    cancelAttempt(connectionId)
  }
  // The next list can come later than this answer.
  const noteStop = () => set(({ running }) => ({ running: running.filter(host => host.hostId !== hostId) }))
  await callCommand('tunnel_stop_host', { hostEntryId: hostId }).then(
    noteStop,
    reportFailure('Could not stop the forwards'),
  )
  noteOutcome(hostId, { failed: [] })
}

/** Removes the host from the list of forwards. Its record keeps them. */
export async function removeHost(hostId: string) {
  await stopHost(hostId)
  const { running, used } = useTunnels.getState()
  const { [hostId]: _, ...others } = used
  if (!running.some(host => host.hostId === hostId)) set({ used: others })
}
