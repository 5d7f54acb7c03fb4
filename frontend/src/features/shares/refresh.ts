// Makes this device's shares match the server's list of them, one piece of work at a time.
import { errorText } from '@/bridge'
import { meansOlderShareList } from '@/bridge/failure-texts'
import { toast } from '@/ui/notices'
import { shownText } from '@/ui/shown-text'

import { syncNow } from '../sync/engine'
import { pauseAfter } from '../sync/pauses'
import type { SyncRun } from '../sync/run'
import { Turns } from '../sync/turns'
import { renewKey } from './entries'
import { noteList } from './lists'
import { endShare, hasRekeyNote, rekey, seal, sendShare, sharePath, takeList } from './owner'
import { dropShare, isStored, storedShares, takeShare, type Received } from './recipient'
import { readLists } from './served'
import { useShares, type Sent, type Sharing } from './store'

const notReadable = "The server's record of this share can't be read."

/** Anybody can offer anybody an entry, also thousands of them. */
const mostInvitations = 100
/** At each refresh, of each kind. */
const mostNotices = 3

export class Shares {
  readonly #turns = new Turns(() => this.#refresh())
  /** The notices that were given, so that each is given once. */
  readonly #told = new Set<string>()
  /** For each entry that needs a new key: how often that was tried, and when the next try may begin. */
  readonly #tries = new Map<string, { count: number; notBefore: number }>()

  constructor(
    private readonly run: SyncRun,
    private readonly showInvitations: () => void,
  ) {}

  readonly refresh = () => this.#turns.refresh()

  readonly share = (entry: Sharing, email: string) =>
    this.#turns.change(async () => sendShare(this.run, entry, await this.#sentOf(entry.entryId), email))

  readonly stopSharing = ({ entityType, entryId }: Sharing, shareId: string) =>
    this.#turns.change(async () => {
      const sent = await this.#sentOf(entryId)
      // What another device has just changed is fetched first. The new key would be a conflict with it.
      await syncNow()
      // Whatever the list says: a server that leaves the entry out of it can't keep the old key in use.
      await renewKey(entityType, entryId)
      const share = sent?.shares.find(({ id }) => id === shareId)
      if (!sent || !share) return
      await endShare(this.run, sent, shareId)
      useShares.setState(({ ended }) => ({ ended: [...ended, { entryId, email: share.email }] }))
    })

  readonly accept = (shareId: string) =>
    this.#turns.change(() => this.run.ask(sharePath(shareId, 'accept'), {}))

  /** Declines an invitation too. */
  readonly remove = (shareId: string) => this.#turns.change(() => this.run.ask(sharePath(shareId, 'end'), {}))

  async #list() {
    return readLists(await this.run.ask('/api/shares'))
  }

  async #sentOf(entryId: string) {
    const { sent, unreadable } = await this.#list()
    if (unreadable.includes(entryId)) throw new Error(notReadable)
    return sent.find(sent => sent.entryId === entryId)
  }

  async #refresh() {
    let lists = await this.#list()
    const failures = new Map(useShares.getState().failures)
    for (const id of lists.unreadable) failures.set(id, notReadable)
    let hasChanged = false
    for (const sent of lists.sent) hasChanged = (await this.#tend(sent, failures)) || hasChanged
    if (hasChanged) lists = await this.#list()
    const { sent, received, unreadable } = lists
    if (unreadable.length > 0 && this.#isNews(unreadable.join()))
      console.warn("[Shares] The server's records of these shares can't be read:", unreadable.slice(0, 100))
    await this.#receive(received, unreadable)
    const stored = await storedShares(this.run)
    const offers = (wanted: Received['status']) =>
      received
        .filter(({ id, status }) => status === wanted && !stored.some(({ shareId }) => shareId === id))
        .map(({ id, owner, entityType }) => ({ id, owner: owner.email || 'Somebody', entityType }))
    this.run.check()
    const invited = offers('invited')
    const invitations = invited.slice(0, mostInvitations)
    const moreInvitations = invited.length - invitations.length
    useShares.setState({ sent, failures, invitations, moreInvitations, coming: offers('accepted') })
    for (const { owner } of invitations.filter(({ id }) => this.#isNews(id)).slice(0, mostNotices))
      toast.info(`${shownText(owner, 100)} wants to share an entry with you`, {
        duration: 15_000,
        action: { label: 'Show', onClick: this.showInvitations },
      })
  }

  /** Does what an entry's shares need from their owner. True when this has changed something on the server. */
  async #tend(sent: Sent, failures: Map<string, string>): Promise<boolean> {
    const { run } = this
    const attempt = async (id: string, work: () => Promise<unknown>) => {
      const failure = await work().then(() => undefined, errorText)
      run.check()
      if (failure === undefined) failures.delete(id)
      else failures.set(id, failure)
      return failure === undefined
    }
    const { entryId } = sent
    if (!sent.rotationDue && !(await attempt(entryId, () => takeList(run, sent)))) return false
    const hasNote = await hasRekeyNote(run, entryId)
    if (hasNote || sent.rotationDue) {
      if (!this.#mayTry(entryId, hasNote)) return false
      const isDone = await attempt(entryId, () => noteList(run, sent.shareList).then(() => rekey(run, sent)))
      if (isDone) this.#tries.delete(entryId)
      // The next refresh seals the entry's key for those who wait for it, under the new list.
      // An older list than this device has seen stays one until the server announces a change.
      if (!meansOlderShareList(failures.get(entryId) ?? ''))
        run.after(isDone ? 0 : this.#pause(entryId), this.refresh)
      return isDone
    }
    this.#tries.delete(entryId)
    let hasSealed = false
    for (const share of sent.shares.filter(({ status }) => status === 'accepted'))
      if (await attempt(share.id, async () => (sent = { ...sent, shareList: await seal(run, sent, share) })))
        hasSealed = true
    return hasSealed
  }

  /**
   * Without a note of its own (see `rekeyNote`) this device first gives the account's other devices a moment: one of
   * them may be making the new key.
   */
  #mayTry(entryId: string, hasNote: boolean) {
    const tries = this.#tries.get(entryId)
    if (tries) return tries.notBefore <= performance.now()
    if (!hasNote) this.run.after(this.#pause(entryId), this.refresh)
    return hasNote
  }

  #pause(entryId: string) {
    const count = (this.#tries.get(entryId)?.count ?? 0) + 1
    const pause = pauseAfter(count) * (1 + 2 * Math.random())
    this.#tries.set(entryId, { count, notBefore: performance.now() + pause - 10 })
    return pause
  }

  async #receive(received: Received[], unreadable: string[]) {
    const { run } = this
    const stored = await storedShares(run)
    const listed = new Set([...received.map(({ id }) => id), ...unreadable])
    // A share without an id may be any of the stored ones, so none is dropped then.
    if (!unreadable.includes(''))
      for (const row of stored) if (!listed.has(row.shareId)) await dropShare(run, row)
    let notices = 0
    for (const share of received.filter(share => share.status === 'active' && !isStored(share, stored)))
      await takeShare(run, share).catch(failure => {
        run.check()
        // A refusal by the back end is a plain text. Anything else is a failure of the connection.
        if (typeof failure !== 'string') throw failure
        if (this.#isNews(share.id + failure) && ++notices <= mostNotices)
          toast.error(`An entry that ${shownText(share.owner.email, 100)} shares was refused`, {
            description: errorText(failure),
          })
      })
  }

  #isNews(what: string) {
    return !this.#told.has(what) && this.#told.add(what)
  }
}

let current: Shares | undefined

export const startShares = (...given: ConstructorParameters<typeof Shares>) =>
  (current = new Shares(...given))

/** The shares of the open account, for its screens. */
export function currentShares(): Shares {
  if (!current) throw new Error('This account has no server')
  return current
}
