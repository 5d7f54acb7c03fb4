// What goes to another vault: the chosen entries, and those that they don't work without.
import { mayUse } from '../account/team-store'
import type { Host } from '../hosts/types'
import type { Entry } from '../records/vault-store'
import type { Known } from './known'
import { jumpHostsOf, signInIdOf, signInOf } from './dependencies'
import type { Wish } from './plan'
import type { Existing } from './existing'
import { idOf, isEntry, vaultOf, type Stored } from './stored'
import { whyNotTakeFrom } from './rights'

/** How a record differs there. */
export interface Adaptation {
  /** What the ids that it names become. */
  idMappings: Map<string, string>
  /** A host that goes without its password, key or identity. */
  leavesSignIn?: boolean
  /** Members that change besides. */
  changes?: object
}

export class CopySet {
  /** The ids in the other vault, also of what is there already. */
  readonly newIds = new Map<string, string>()
  readonly going = new Map<Stored, Adaptation>()
  readonly withoutRoute = new Set<Stored>()
  readonly withoutSignIn = new Set<Stored>()

  constructor(
    private readonly wish: Wish,
    private readonly known: Known,
    private readonly existing: Existing,
  ) {}

  /** It goes, and gets this id there. */
  add(record: Stored, newId: string) {
    this.newIds.set(idOf(record), newId)
    this.going.set(record, { idMappings: new Map() })
  }

  async addDependencies() {
    // The map grows while it is walked: what comes along has needs of its own.
    for (const [record, adaptation] of this.going)
      Object.assign(
        adaptation,
        await (isEntry(record) ? this.#adaptEntry(record, adaptation) : this.#adaptHost(record, adaptation)),
      )
  }

  /** A team's record names a key or identity that isn't the team's. In the other vault that id could serve. */
  #namesOthers = (record: Stored) => Boolean(vaultOf(record) && signInIdOf(record))

  /** Gives the id there, or nothing when the entry can't come along. */
  async #bring(record: Stored, { idMappings }: Adaptation): Promise<string | undefined> {
    const id = idOf(record)
    const existing =
      this.newIds.get(id) ?? (vaultOf(record) === this.wish.to ? id : await this.existing.like(record))
    if (existing) this.newIds.set(id, existing)
    else if (!whyNotTakeFrom(vaultOf(record), false, this.known.openTeams))
      this.add(record, crypto.randomUUID())
    const newId = this.newIds.get(id)
    if (newId) idMappings.set(id, newId)
    return newId
  }

  async #adaptHost(host: Host, adaptation: Adaptation): Promise<Partial<Adaptation>> {
    const { entries, logins } = this.known
    for (const jumpHost of jumpHostsOf(host, this.known)) {
      const isUsable = mayUse(host, jumpHost)
      // In the other vault its id could serve.
      if (!isUsable) adaptation.idMappings.set(jumpHost.id, crypto.randomUUID())
      if (!isUsable || !(await this.#bring(jumpHost, adaptation))) this.withoutRoute.add(host)
    }
    if (!this.wish.withSignIn) return { leavesSignIn: true }

    // What somebody uses for one team's host in place of the team's own login is nothing for another team. And when
    // the record itself goes, nothing else has its password.
    const staysRemembered =
      (vaultOf(host) && this.wish.to) || (this.newIds.get(host.id) === host.id && host.passwordLength)
    const remembered = staysRemembered ? undefined : logins.get(host.id)
    const signIn = remembered ? entries.get(remembered) : signInOf(host, this.known)
    if (!signIn && !this.#namesOthers(host)) return {}
    const identityId = signIn && (await this.#bring(signIn, adaptation))
    if (!identityId) {
      this.withoutSignIn.add(host)
      return { leavesSignIn: true }
    }
    return remembered ? { leavesSignIn: true, changes: { authType: 'identity', identityId } } : {}
  }

  async #adaptEntry(entry: Entry, adaptation: Adaptation): Promise<Partial<Adaptation>> {
    const key = signInOf(entry, this.known)
    if (key ? await this.#bring(key, adaptation) : !this.#namesOthers(entry)) return {}
    this.withoutSignIn.add(entry)
    return { changes: { sshKeyId: null } }
  }
}
