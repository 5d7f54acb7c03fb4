// What a vault has already of the entries that are to go there, or gets with them.
import { machineOf } from '../hosts/machine'
import type { Host } from '../hosts/types'
import type { Entry } from '../records/vault-store'
import { canReplace, type Known } from './known'
import { jumpHostsOf, signInOf } from './dependencies'
import { isEntry, nameOf, vaultOf, type Stored } from './stored'
import type { Vault } from './rights'

export class Existing {
  /** The records by their marks (see `#markOf`). Two with one mark may be the same. */
  readonly #lists: Map<string, Stored[]>

  constructor(
    private readonly known: Known,
    vault: Vault,
  ) {
    this.#lists = Map.groupBy(
      [...known.hosts.values(), ...known.entries.values()].filter(record => vaultOf(record) === vault),
      record => this.#markOf(record),
    )
  }

  /** The record goes there, so that what equals it needn't come along. */
  add(record: Stored) {
    const mark = this.#markOf(record)
    this.#lists.set(mark, [...(this.#lists.get(mark) ?? []), record])
  }

  /**
   * Gives a host of the same machine and user, the same key, or an equal identity, out of another vault: within one, two
   * entries are there on purpose. If somebody has chosen the record itself, one with another name won't do.
   */
  async like(record: Stored, isChosen = false): Promise<Stored | undefined> {
    const mark = this.#markOf(record)
    const others = ((mark && this.#lists.get(mark)) || []).filter(
      other => vaultOf(other) !== vaultOf(record) && (!isChosen || nameOf(other) === nameOf(record)),
    )
    if (!isEntry(record)) return this.#hostLike(record, others as Host[])
    for (const other of others as Entry[]) if (await this.#isSame(record, other)) return other
    return undefined
  }

  /**
   * A teammate can write any fingerprint into the record of a key. Taken for the key that has it, that record could have
   * a teammate's host sign in with somebody's own key.
   */
  async #isSame(record: Entry, there: Entry): Promise<boolean> {
    if (!(await canReplace(there, record))) return false
    const [key, keyThere] = [signInOf(record, this.known), signInOf(there, this.known)]
    return key && keyThere ? canReplace(keyThere, key) : key === keyThere
  }

  /**
   * Finds the same host in the other vault. An earlier copy that was made without its sign-in lacks the identity's user
   * name, so it is recognised by the user name in the host's own record.
   */
  #hostLike(host: Host, others: readonly Host[]): Host | undefined {
    const username = this.#usernameOf(host)
    return (
      others.find(other => this.#usernameOf(other) === username) ??
      others.find(other => other.authType === 'none' && other.username === host.username)
    )
  }

  /** A text that two records have in common if they may be the same. It is empty for a key without a fingerprint. */
  #markOf(record: Stored): string {
    if (!isEntry(record))
      return machineOf(
        record,
        host => host,
        host => jumpHostsOf(host, this.known),
      )
    const { entryType, fingerprint = '', label, username } = record
    if (entryType === 'ssh-key') return fingerprint
    return JSON.stringify([label, username, signInOf(record, this.known)?.fingerprint])
  }

  #usernameOf(host: Host) {
    return signInOf(host, this.known)?.username || host.username
  }
}
