// What a vault has already of the entries that are to go there.
import { machineOf } from '../hosts/machine'
import type { Host } from '../hosts/types'
import type { Entry } from '../records/vault-store'
import type { Known } from './known'
import { signInOf } from './needs'
import { idOf, isEntry, vaultOf, type Stored } from './records'
import type { Vault } from './rights'

export class Present {
  /** By what makes two records the same at first sight. */
  readonly #lists = new Map<string, { record: Stored; id: string }[]>()

  constructor(
    private readonly known: Known,
    vault: Vault,
  ) {
    for (const record of [...known.hosts.values(), ...known.entries.values()])
      if (vaultOf(record) === vault) this.add(record, idOf(record))
  }

  /** It is to have this id there. */
  add(record: Stored, id: string) {
    const mark = this.#markOf(record)
    if (!mark) return
    if (!this.#lists.has(mark)) this.#lists.set(mark, [])
    this.#lists.get(mark)!.push({ record, id })
  }

  /** Gives the id there of a host for the same machine and user, of the same key, or of an equal identity. */
  async like(record: Stored): Promise<string | undefined> {
    const others = this.#lists.get(this.#markOf(record)) ?? []
    if (!isEntry(record)) return this.#hostLike(record, others as { record: Host; id: string }[])
    for (const other of others)
      if (record.entryType === 'ssh-key' || (await this.known.hasSamePassword(record, other.record as Entry)))
        return other.id
    return undefined
  }

  /** One without a user serves too: it asks everybody. */
  #hostLike(host: Host, others: { record: Host; id: string }[]) {
    const username = this.#usernameOf(host)
    const users = others.map(({ record, id }) => ({ id, username: this.#usernameOf(record) }))
    return (users.find(other => other.username === username) ?? users.find(other => !other.username))?.id
  }

  #markOf(record: Stored): string {
    const { hosts, entries } = this.known
    if (!isEntry(record))
      return machineOf(
        record,
        host => host,
        ({ jumpHostIds = [] }) => jumpHostIds.flatMap(id => hosts.get(id) ?? []),
      )
    const { entryType, fingerprint = '', label, username, sshKeyId } = record
    if (entryType === 'ssh-key') return fingerprint
    return JSON.stringify([label, username, entries.get(sshKeyId ?? '')?.fingerprint])
  }

  #usernameOf(host: Host) {
    return this.known.entries.get(signInOf(host) ?? '')?.username || host.username
  }
}
