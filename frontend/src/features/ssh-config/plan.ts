// What an import will do, worked out from the scan, the vault and the person's choices. Nothing here has an effect.
import type { ScannedHost, ScannedKey, ScannedOption, SshConfigScan } from '@/bridge/commands.gen'

import { longestRoute, machineOf, type Address } from '../hosts/machine'
import { isSameForward, parseForward, type Forward } from './forwards'

interface Login extends Address {
  username: string
}

/** What the vault has already. */
export interface Known {
  hosts: readonly (Login & {
    id: string
    name: string
    jumpHostIds?: string[]
    portForwards: readonly Forward[]
  })[]
  keys: readonly { entryId: string; fingerprint?: string }[]
}

export interface Choices {
  /** By alias, where the person has changed a tick. */
  ticks: ReadonlyMap<string, boolean>
  /** By path, where the person has said whether the key is imported. */
  keys: ReadonlyMap<string, boolean>
}

export interface PlannedHost extends Login {
  name: string
  /** An entry of the vault, or a file to seal. Without either, the sign-in is asked for when connecting. */
  key?: { entryId: string } | { path: string }
  /** In order: hosts of this plan, and the ids of those that the vault has. */
  jumps: (PlannedHost | string)[]
  forwards: Forward[]
}

export interface Row extends Login {
  alias: string
  keyName: string
  isTicked: boolean
  /** Another host jumps through it, so it comes along. */
  isNeeded: boolean
  isKnown: boolean
  /** An earlier name in the same "Host" line, when both mean the same host. */
  otherNameOf: string | undefined
  /** It is reached by a ProxyCommand, or its first jump host is. */
  needsCommand: boolean
  through: string[]
  warnings: string[]
}

export interface Plan {
  rows: Row[]
  hosts: PlannedHost[]
  /** The key files of the hosts to import, also those that are left out. */
  keys: ScannedKey[]
  isLeftOut: (key: ScannedKey) => boolean
  /** The settings that the vault has no place for, each with the hosts that have it. */
  behind: Map<string, string[]>
}

const mostForwards = 32

const loginOf = ({ hostname, port, user }: ScannedHost): Login => ({
  host: hostname,
  port,
  username: user ?? '',
})

/** The value of an option, unless that is "none". */
function setting({ options }: ScannedHost, key: string) {
  const value = options.find(option => option.key === key)?.value
  return value?.toLowerCase() === 'none' ? undefined : value
}

/** Sorts the host's options into forwards and what stays behind. */
function sortOptions(host: ScannedHost) {
  const hasGatewayPorts = /^(yes|true)$/i.test(setting(host, 'gatewayports') ?? '')
  const forwards: Forward[] = []
  const isTakenOver = ({ key, value }: ScannedOption) => {
    if (key !== 'localforward') return key === 'proxyjump'
    const forward = parseForward(value, hasGatewayPorts)
    if (!forward || forwards.length === mostForwards) return false
    return !forwards.some(({ localPort }) => localPort === forward.localPort) && forwards.push(forward) > 0
  }
  const behind = host.options
    .filter(option => !isTakenOver(option))
    .map(({ keyword, value }) => `${keyword} ${value}`)
  return { forwards, behind: [...behind, ...host.unusedIdentityFiles.map(path => `IdentityFile ${path}`)] }
}

/**
 * Calls `find` only once for each host and keeps the answer: in a large file thousands of hosts can jump through the
 * same one, and each asks about it.
 */
function remembering<Answer>(find: (host: ScannedHost) => Answer): (host: ScannedHost) => Answer {
  const found = new Map<ScannedHost, Answer>()
  return host => {
    if (!found.has(host)) found.set(host, find(host))
    return found.get(host)!
  }
}

/** Gives a function that finds the jump hosts of a host. */
function jumpFinder({ hosts, jumpHosts }: SshConfigScan) {
  const byAlias = new Map([...hosts, ...jumpHosts].map(host => [host.alias, host]))
  return remembering(({ jumps }) => jumps.map(alias => byAlias.get(alias)!))
}

/** Gives a function that finds the vault's own records of a scanned host, by machine and user. */
function knownFinder({ hosts }: Known, jumpsOf: (host: ScannedHost) => ScannedHost[]) {
  type KnownHost = Known['hosts'][number]
  const byId = new Map(hosts.map(host => [host.id, host]))
  const knownJumps = ({ jumpHostIds = [] }: KnownHost) => jumpHostIds.flatMap(id => byId.get(id) ?? [])
  const scannedJumps = (host: ScannedHost) => {
    const command = setting(host, 'proxycommand')
    return command ? [{ ...host, hostname: command }] : jumpsOf(host)
  }
  const sameness = (machine: string, username: string) => JSON.stringify([machine, username])
  const known = Map.groupBy(hosts, host =>
    sameness(
      machineOf(host, host => host, knownJumps),
      host.username,
    ),
  )
  return remembering(
    host => known.get(sameness(machineOf(host, loginOf, scannedJumps), host.user ?? '')) ?? [],
  )
}

/** The hosts that differ from one before them only in their name, each with that one's name. */
function otherNames(hosts: readonly ScannedHost[]) {
  const firsts = new Map<string, string>()
  const others = new Map<ScannedHost, string>()
  for (const host of hosts) {
    const all = JSON.stringify({ ...host, alias: undefined })
    const first = firsts.get(all)
    if (first === undefined) firsts.set(all, host.alias)
    else others.set(host, first)
  }
  return others
}

/** Into a team, with null for one's own vault. Private keys go to a team only when the person says so. */
export function planImport(
  scan: SshConfigScan,
  known: Known,
  { ticks, keys: wantedKeys }: Choices,
  teamId: string | null,
): Plan {
  const knownKeys = new Map(known.keys.map(key => [key.fingerprint, key.entryId]))
  const keyFiles = new Map(scan.keys.map(key => [key.path, key]))
  const jumpsOf = jumpFinder(scan)
  const knownOf = knownFinder(known, jumpsOf)
  // A machine can have several records, each with a sign-in of its own: the one of this name is meant.
  const knownId = (host: ScannedHost) => {
    const records = knownOf(host)
    return (records.find(({ name }) => name === host.alias) ?? records[0])?.id
  }
  // A configuration can have a second entry for a machine, only for its forwards. One with the name of the vault's own
  // record is no second one: its forwards have been edited since, here or there.
  const isKnown = remembering(host => {
    const { forwards } = sortOptions(host)
    return knownOf(host).some(
      ({ name, portForwards }) =>
        name === host.alias ||
        forwards.every(forward => portForwards.some(other => isSameForward(forward, other))),
    )
  })

  const needsCommand = (host: ScannedHost, depth = 0): boolean => {
    if (setting(host, 'proxycommand')) return true
    const [first] = jumpsOf(host)
    return first !== undefined && !knownId(first) && depth < longestRoute && needsCommand(first, depth + 1)
  }

  const others = otherNames(scan.hosts)
  const isWanted = (host: ScannedHost) =>
    ticks.get(host.alias) ?? !(isKnown(host) || needsCommand(host) || others.has(host))
  const imported = new Set(scan.hosts.filter(isWanted))
  const needed = new Set<ScannedHost>()
  // The set grows while it is walked: jump hosts bring their own.
  for (const host of imported)
    for (const jump of jumpsOf(host).filter(jump => jump !== host && !knownId(jump))) {
      needed.add(jump)
      imported.add(jump)
    }

  const isLeftOut = ({ path }: ScannedKey) => !(wantedKeys.get(path) ?? teamId === null)
  const keys = new Map<string, ScannedKey>()
  const keyOf = ({ keyPath }: ScannedHost): PlannedHost['key'] => {
    const file = keyFiles.get(keyPath ?? '')
    if (!file || file.keyType?.startsWith('sk-')) return undefined
    const entryId = file.fingerprint && knownKeys.get(file.fingerprint)
    if (entryId) return { entryId }
    // Two files with one key make one entry.
    const first = keys.get(file.fingerprint ?? file.path) ?? file
    keys.set(file.fingerprint ?? file.path, first)
    return isLeftOut(first) ? undefined : { path: first.path }
  }

  const planned = new Map<ScannedHost, PlannedHost>()
  const behind = new Map<string, string[]>()
  for (const host of imported) {
    const options = sortOptions(host)
    planned.set(host, {
      name: host.alias,
      ...loginOf(host),
      key: keyOf(host),
      jumps: [],
      forwards: options.forwards,
    })
    for (const line of options.behind) {
      if (!behind.has(line)) behind.set(line, [])
      behind.get(line)!.push(host.alias)
    }
  }
  for (const [host, plan] of planned)
    plan.jumps = jumpsOf(host).map(jump => planned.get(jump) ?? knownId(jump)!)

  const rows = scan.hosts.map((host): Row => ({
    alias: host.alias,
    ...loginOf(host),
    keyName: keyFiles.get(host.keyPath ?? '')?.fileName ?? '',
    isTicked: planned.has(host),
    isNeeded: needed.has(host),
    isKnown: isKnown(host),
    otherNameOf: others.get(host),
    needsCommand: needsCommand(host),
    through: host.jumps,
    warnings: host.warnings,
  }))
  return { rows, hosts: [...planned.values()], keys: [...keys.values()], isLeftOut, behind }
}
