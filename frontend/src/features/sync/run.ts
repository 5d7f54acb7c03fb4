import { AccountChangedError, errorText } from '@/bridge'

import { openUserId } from '../account/store'
import type { RecordTable } from '../records/kinds'
import { runBatch, type Statement } from '../records/records'
import { ServerError, UnreachableError, type RequestOptions } from '../server/request'
import { ask, type ServerRecord } from './wire'

/** What features that build on the sync add to a round. */
interface Extensions {
  /** Loads the teams with their keys, and sets the run's `teamsStamp`. */
  loadTeams(): Promise<void>
  /** Gets the content of the settings record, and gives the members that are to change in it. */
  exchange(content: object): Promise<object>
}

const longestPatience = 600_000

/** The sync of one account, from its opening to its end. The account may change at every `await`. */
export class SyncRun {
  #isStopped = false
  readonly #releases = new Set<() => unknown>()
  /** The cursor of the last snapshot, while the cache is known to hold just that snapshot. */
  cursor: number | undefined
  /** How long a request about many records may take, in ms. */
  #patience = 30_000
  /** The stamp of the teams whose keys are loaded. */
  teamsStamp: number | undefined
  /** A write has met a team key that is no longer the current one. */
  hasOldTeamKey = false
  /** The record of the settings in the last snapshot; nothing before the first. */
  settings: ServerRecord | null | undefined
  /** The entries whose delete the server refused, until a snapshot has brought them back. */
  readonly lostDeletes = new Map<string, RecordTable>()

  constructor(
    readonly userId: string,
    readonly extensions?: Extensions,
  ) {}

  get isCurrent() {
    return !this.#isStopped && openUserId() === this.userId
  }

  check() {
    if (!this.isCurrent) throw new AccountChangedError('sync')
  }

  async write(statements: Statement[]) {
    this.check()
    await runBatch(statements)
  }

  /** Sends a request, by POST if it has a body, and gives the body of the answer. Fails if the server refuses. */
  async ask<T = unknown>(
    path: string,
    body?: object,
    options?: Pick<RequestOptions, 'method' | 'timeout'>,
  ): Promise<T> {
    this.check()
    const answer = await ask(this.userId, path, { ...options, body })
    this.check()
    if (!answer.ok || !answer.body) throw new ServerError(path, answer)
    return answer.body
  }

  /**
   * For a request about a whole vault or team. On a slow line it takes its time, and if each try had the same limit, none
   * would ever get through.
   */
  async patiently<T>(send: (timeout: number) => Promise<T>): Promise<T> {
    const timeout = this.#patience
    try {
      return await send(timeout)
    } catch (failure) {
      if (failure instanceof UnreachableError && failure.timedOut)
        this.#patience = Math.min(2 * timeout, longestPatience)
      throw failure
    }
  }

  /** Gives a handler that logs the failure of work for which nobody waits. */
  warn(text: string) {
    return (failure: unknown) => void (this.isCurrent && console.warn(text, errorText(failure)))
  }

  /** Does the work after the pause, unless the run has ended by then. */
  after(pause: number, work: () => Promise<unknown>) {
    const cancel = () => clearTimeout(timer)
    const timer = setTimeout(() => {
      this.#releases.delete(cancel)
      if (this.isCurrent) work().catch(this.warn('[Sync] Another try failed:'))
    }, pause)
    this.atEnd(cancel)
  }

  atEnd(...releases: (() => unknown)[]) {
    for (const release of releases) this.#releases.add(release)
  }

  stop() {
    this.#isStopped = true
    for (const release of this.#releases) release()
    this.#releases.clear()
  }
}
