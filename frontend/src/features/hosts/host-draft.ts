// A host as its dialog holds it: as texts, and perhaps wrong.
import { memberOf } from '@/bridge/readers'

import { changedMembers } from '../records/changed-members'
import { tagsOf, tagsText } from '../records/tags'
import { addressFault, isForwardTarget, parseAddress, portFault } from './address'
import { forwardRoutes, type ForwardRoutes } from './host-choices'
import type { Host, HostPayload, PortForward, SignIn } from './types'

export const usualUser = 'root'

export interface Draft {
  name: string
  host: string
  port: string
  username: string
  folderId: string | null
  authType: SignIn
  /** Null while the stored password stays. The same holds for the notes. */
  password: string | null
  notes: string | null
  /** The stored notes as they were when somebody began to edit them. */
  seenNotes?: string | undefined
  sshKeyId: string
  identityId: string
  fido2KeyId: string
  tags: string
  otherTags?: readonly string[]
  jumpHostIds: string[]
  forwards: ForwardDraft[]
  otherForwards: unknown[]
  sessionLog: 'on' | 'off' | undefined
}

export interface ForwardDraft {
  /** The forward as it was stored, perhaps with members that a later version wrote. */
  stored?: PortForward
  id: string
  name: string
  localPort: string
  targetHost: string
  targetPort: string
  sticks: boolean
}

export const newDraft = (folderId: string | null): Draft => ({
  name: '',
  host: '',
  port: '22',
  username: '',
  folderId,
  authType: 'password',
  password: '',
  notes: '',
  sshKeyId: '',
  identityId: '',
  fido2KeyId: '',
  tags: '',
  jumpHostIds: [],
  forwards: [],
  otherForwards: [],
  sessionLog: undefined,
})

export const newForward = (): ForwardDraft => ({
  id: crypto.randomUUID(),
  name: '',
  localPort: '',
  targetHost: 'localhost',
  targetPort: '',
  sticks: false,
})

export const draftOf = (host: Host, sticky: readonly string[], sessionLog: Draft['sessionLog']): Draft => ({
  name: host.name,
  host: host.host,
  port: String(host.port),
  username: host.username,
  folderId: host.folderId,
  authType: host.authType,
  password: null,
  notes: null,
  sshKeyId: host.sshKeyId ?? '',
  identityId: host.identityId ?? '',
  fido2KeyId: host.fido2KeyId ?? '',
  tags: tagsText(host.tags),
  otherTags: host.otherTags,
  jumpHostIds: host.jumpHostIds ?? [],
  forwards: host.portForwards.map(stored => ({
    stored,
    id: stored.id,
    name: stored.name ?? '',
    localPort: String(stored.localPort),
    targetHost: stored.targetHost,
    targetPort: String(stored.targetPort),
    sticks: sticky.includes(stored.id),
  })),
  otherForwards: host.otherForwards,
  sessionLog,
})

/** The text of the address field may bring a user and a port with it. */
export function withAddress(draft: Draft, text: string): Draft {
  const { host, port = draft.port, username = draft.username } = parseAddress(text)
  return { ...draft, host, port: String(port), username }
}

export function forwardFaults(forward: ForwardDraft, all: readonly ForwardDraft[]) {
  const isTaken = all.find(({ localPort }) => Number(localPort) === Number(forward.localPort)) !== forward
  return {
    localPort: portFault(forward.localPort) || (isTaken ? 'Another forward has this local port.' : ''),
    targetHost:
      addressFault(forward.targetHost) ||
      (isForwardTarget(forward.targetHost) ? '' : 'This is neither a host name nor an IP address.'),
    targetPort: portFault(forward.targetPort),
  }
}

export const hasForwardFaults = ({ forwards }: Draft) =>
  forwards.some(forward => Object.values(forwardFaults(forward, forwards)).some(Boolean))

export const faultsOf = (draft: Draft) => ({
  host: addressFault(draft.host),
  port: portFault(draft.port),
  sshKeyId: draft.authType === 'publicKey' && !draft.sshKeyId ? 'Choose a key.' : '',
  identityId: draft.authType === 'identity' && !draft.identityId ? 'Choose an identity.' : '',
  fido2KeyId: draft.authType === 'fido2Key' && !draft.fido2KeyId ? 'Choose a security key.' : '',
})

/** Whether a user has to be named. An identity brings its own, and so does a person who is asked when connecting. */
export const needsUser = ({ authType }: Draft) => authType !== 'identity' && authType !== 'none'

export function payloadOf(draft: Draft): HostPayload {
  const password = draft.authType === 'password' ? draft.password : ''
  return {
    name: draft.name.trim() || draft.host.trim(),
    host: draft.host.trim(),
    port: Number(draft.port),
    username: draft.username.trim() || (needsUser(draft) ? usualUser : ''),
    authType: draft.authType,
    sshKeyId: draft.authType === 'publicKey' ? draft.sshKeyId : null,
    identityId: draft.authType === 'identity' ? draft.identityId : null,
    fido2KeyId: draft.authType === 'fido2Key' ? draft.fido2KeyId : null,
    tags: tagsOf(draft.tags, draft.otherTags),
    jumpHostIds: draft.jumpHostIds,
    portForwards: [...draft.forwards.map(forwardOf), ...draft.otherForwards],
    ...(password !== null && { password: password || null }),
    ...(draft.notes !== null && { notes: draft.notes || null }),
  }
}

const forwardOf = ({ stored, id, name, localPort, targetHost, targetPort }: ForwardDraft): PortForward => ({
  kind: 'local',
  ...stored,
  id,
  name: name.trim() || undefined,
  localPort: Number(localPort),
  targetHost: targetHost.trim(),
  targetPort: Number(targetPort),
})

/**
 * The routes to store as the person's choice, for the forwards that start with terminals. A forward that wasn't edited
 * in this dialog keeps the route chosen before, and so does the host's address: renaming a host doesn't approve what
 * somebody else changed in it.
 */
export function chosenRoutes(before: Draft, after: Draft, chosen: ForwardRoutes): ForwardRoutes {
  const routesIn = ({ host, port, forwards }: Draft) =>
    forwardRoutes(
      { host: host.trim(), port: Number(port) },
      forwards.filter(({ sticks }) => sticks).map(forwardOf),
    )
  const old = routesIn(before)
  return Object.fromEntries(
    Object.entries(routesIn(after)).map(([id, route]) => [
      id,
      route === memberOf(old, id) ? (memberOf(chosen, id) ?? route) : route,
    ]),
  )
}

/** What was edited and nothing else: the rest of the host may have changed while the dialog was open. */
export const changesOf = (before: Draft, after: Draft): Partial<HostPayload> =>
  changedMembers(payloadOf(before), payloadOf(after))

const loginMembers = [
  'host',
  'port',
  'username',
  'authType',
  'password',
  'sshKeyId',
  'identityId',
  'fido2KeyId',
] satisfies (keyof HostPayload)[]

/** Whether the changes concern where the host leads, or with what it signs in there. */
export const changesLogin = (changes: Partial<HostPayload>) => loginMembers.some(name => name in changes)
