// What goes to another vault: the chosen entries, and those that they don't work without.
import { mayUse } from '../account/team-store'
import { needsLogin } from '../hosts/remembered-logins'
import type { Host } from '../hosts/types'
import type { Entry } from '../records/vault-store'
import type { Known } from './known'
import { jumpHostsOf, namedIdOf, signInOf } from './dependencies'
import type { Wish } from './plan'
import type { Existing } from './existing'
import { idOf, isEntry, vaultOf, type Stored } from './stored'
import { whyNotTakeFrom } from './rights'

/** What changes in a record when it goes to the other vault. */
export interface Adaptation {
  /** For each id that the record names: the id that takes its place in the other vault. Others don't go along. */
  idMappings: Map<string, string>
  /** A host that goes without its password, key or identity. */
  leavesSignIn?: boolean
  /** Other members of the record that get a new value. */
  changes?: object
  /** The host is in the other vault already, and gets only the sign-in that it lacks there. */
  givesSignIn?: boolean
}

export class CopySet {
  /** By the ids of records here: their ids in the other vault, also of records that it has already. */
  readonly newIds = new Map<string, string>()
  readonly going = new Map<Stored, Adaptation>()
  readonly withoutRoute = new Set<Stored>()
  readonly withoutSignIn = new Set<Stored>()

  constructor(
    private readonly wish: Wish,
    private readonly known: Known,
    private readonly existing: Existing,
    /** The ids of records that keep them, if they go. */
    private readonly moving: ReadonlySet<string>,
  ) {}

  add(record: Stored) {
    const id = idOf(record)
    this.newIds.set(id, this.moving.has(id) ? id : crypto.randomUUID())
    this.going.set(record, { idMappings: new Map() })
    this.existing.add(record)
  }

  /** The other vault has the record. Its host may lack the sign-in, since an earlier copy was made without. */
  addPresent(record: Stored, there: Stored) {
    this.newIds.set(idOf(record), idOf(there))
    if (isEntry(record) || isEntry(there) || !this.wish.withSignIn || !needsLogin(there)) return
    if (!needsLogin(record) || this.known.logins.has(record.id))
      this.going.set(record, { idMappings: new Map(), givesSignIn: true })
  }

  async addDependencies() {
    // The map grows while it is walked: what comes along has needs of its own.
    for (const [record, adaptation] of this.going)
      if (isEntry(record)) await this.#adaptEntry(record, adaptation)
      else Object.assign(adaptation, await this.#adaptHost(record, adaptation))
  }

  /**
   * Takes along what a record needs, unless the other vault has it. Gives its id there, or nothing when it can't come
   * along.
   */
  async #bring(record: Stored, { idMappings }: Adaptation): Promise<string | undefined> {
    const id = idOf(record)
    if (!this.newIds.has(id)) {
      const same = vaultOf(record) === this.wish.to ? record : await this.existing.like(record)
      if (same) this.newIds.set(id, this.newIds.get(idOf(same)) ?? idOf(same))
      else if (!whyNotTakeFrom(vaultOf(record), false, this.known.openTeams)) this.add(record)
    }
    const newId = this.newIds.get(id)
    if (newId) idMappings.set(id, newId)
    return newId
  }

  async #adaptHost(host: Host, adaptation: Adaptation): Promise<Partial<Adaptation>> {
    const { entries, logins } = this.known
    for (const jumpHost of adaptation.givesSignIn ? [] : jumpHostsOf(host, this.known))
      if (!mayUse(host, jumpHost) || !(await this.#bring(jumpHost, adaptation))) this.withoutRoute.add(host)
    if (!this.wish.withSignIn) return { leavesSignIn: true }

    // A login that this device remembers for a team's host isn't given to another team. Nor does it take the place of a
    // password in a record that moves: no other record has that password.
    const staysRemembered =
      (vaultOf(host) && this.wish.to) || (this.newIds.get(host.id) === host.id && host.passwordLength)
    const remembered = staysRemembered ? undefined : logins.get(host.id)
    const signIn = remembered ? entries.get(remembered) : signInOf(host, this.known)
    if (!signIn && !namedIdOf(host)) return {}
    const identityId = signIn && (await this.#bring(signIn, adaptation))
    if (!identityId) {
      if (adaptation.givesSignIn) this.going.delete(host)
      else this.withoutSignIn.add(host)
      return { leavesSignIn: true }
    }
    return remembered ? { leavesSignIn: true, changes: { authType: 'identity', identityId } } : {}
  }

  async #adaptEntry(entry: Entry, adaptation: Adaptation) {
    const key = signInOf(entry, this.known)
    if (key ? !(await this.#bring(key, adaptation)) : namedIdOf(entry)) this.withoutSignIn.add(entry)
  }
}
