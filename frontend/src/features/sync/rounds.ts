// Runs the rounds of the sync one at a time, and once more if another was asked for meanwhile.
import { AccountChangedError, errorText } from '@/bridge'

import { tellOfLostDeletes } from './kept-copies'
import { tellOfUntakenMoves } from './moves'
import { pauseAfter } from './pauses'
import { apply, pull, type Snapshot } from './pull'
import { dropRefusedCopies } from './refused-copies'
import { changeRows } from './rows'
import type { SyncRun } from './run'
import { sendQueue } from './send'
import { syncSettings } from './settings-sync'
import { recount, useSyncStatus } from './status'

const betweenPulls = 1000
/**
 * How many snapshots in a row may need other team keys than the loaded ones. Teams can change while a snapshot is on
 * its way, but not each time.
 */
const mostMisfits = 3

export class Rounds {
  #running: Promise<void> | undefined
  #isWished = false
  #failures = 0
  #retry: ReturnType<typeof setTimeout> | undefined
  #pulledAt = -Infinity
  /** The cursor that the server has named since the last pull began, and the one that a pull last brought. */
  #announced: number | undefined
  #pulled: number | undefined
  /** How many snapshots in a row have needed other team keys than the loaded ones. */
  #misfits = 0

  constructor(
    private readonly run: SyncRun,
    /** Called when the server answers again. */
    private readonly onRecovery: () => void,
  ) {
    run.atEnd(() => clearTimeout(this.#retry))
  }

  /** Ends when no round is left to run, and never fails. */
  wish(): Promise<void> {
    this.#isWished = true
    return this.#start()
  }

  /** Called when the server names its present cursor. If the last snapshot had another one, a round begins. */
  hear(cursor: number | undefined) {
    this.#announced = cursor
    void this.#start()
  }

  get #isDue() {
    return this.run.isCurrent && (this.#isWished || (this.#announced ?? this.#pulled) !== this.#pulled)
  }

  async #start() {
    if (this.#isDue) this.#running ??= this.#runWhileDue()
    await this.#running
  }

  async #runWhileDue() {
    do {
      clearTimeout(this.#retry)
      this.#isWished = false
      this.#announced = undefined
      useSyncStatus.setState({ isSyncing: true })
      const failure = await this.#round().catch(thrown =>
        thrown instanceof AccountChangedError ? '' : errorText(thrown),
      )
      await recount(this.run)
      if (this.run.isCurrent) this.#end(failure)
    } while (this.#isDue)
    this.#running = undefined
  }

  #end(failure = '') {
    if (failure && failure !== useSyncStatus.getState().failure)
      console.warn('[Sync] The round failed:', failure)
    if (!failure && this.#failures > 0) this.onRecovery()
    this.#failures = failure ? this.#failures + 1 : 0
    if (failure) this.#retry = setTimeout(() => void this.wish(), pauseAfter(this.#failures))
    useSyncStatus.setState({ isSyncing: this.#isDue, failure, ...(!failure && { lastSyncedAt: Date.now() }) })
  }

  /** Gives the reason for which changes still wait. */
  async #round(): Promise<string | undefined> {
    const { run } = this
    const hadOldTeamKey = run.hasOldTeamKey
    run.hasOldTeamKey = false
    const staying = await sendQueue(run)
    if (run.hasOldTeamKey) await run.extensions?.loadTeams()

    const early = this.#pulledAt + betweenPulls - performance.now()
    if (early > 0) await new Promise(resolve => setTimeout(resolve, early))
    run.check()
    this.#announced = undefined
    const snapshot = await pull(run).finally(() => (this.#pulledAt = performance.now()))
    if (snapshot) await this.#take(snapshot)

    if (!(await syncSettings(run))) this.#isWished = true
    if (!run.hasOldTeamKey || hadOldTeamKey) return staying
    this.#isWished = true // sends the changes again, with the team's new key
  }

  async #take(snapshot: Snapshot) {
    const { run } = this
    const hasKeysFor = () => snapshot.teamsStamp === undefined || snapshot.teamsStamp === run.teamsStamp
    if (!hasKeysFor()) await run.extensions?.loadTeams()
    await changeRows(run, async () => {
      // The cached team keys must open the cached rows, so a snapshot that needs other keys is pulled anew.
      if (!hasKeysFor()) {
        if (++this.#misfits > mostMisfits)
          throw new Error("The server's teams and entries don't fit together.")
        return void (this.#isWished = true)
      }
      this.#misfits = 0
      await apply(run, snapshot)
      this.#pulled = snapshot.cursor
      await tellOfLostDeletes(run)
      await dropRefusedCopies(run)
      // The queued deletes of folders and host keys had to wait for these moves. Another round sends them now.
      if (await tellOfUntakenMoves(run)) this.#isWished = true
    })
  }
}
