// The update record. The main window's page writes it. The other windows read it, and so do two parts of the back end:
// the gate for mandatory updates and the crash guard.
import { create } from 'zustand'

import { callCommand, environment, isMainWindow, listenEvent, reopenMainWindow } from '@/bridge'
import { toast } from '@/ui/notices'

import { compareVersions, isPreRelease } from './versions'

export interface PendingUpdate {
  releaseId: string
  targetVersion: string
  downloadedArtifactPath: string | null
  downloadedArtifactSha256: string | null
  downloadedAt: number | null
  installScheduled: boolean
  installMode: 'now' | 'on_quit' | 'deadline'
  deadlineAt: number | null
}

interface Installed {
  version: string
  installedAt: number
  confirmedAt: number | null
  rolledBackFromVersion?: string
}

/** The stored record may have more members, which every change keeps. */
export interface UpdateState {
  currentVersion?: string
  activeChannel: string
  installRing: string
  rolloutNumber: number
  automaticChecks: boolean
  telemetryOptIn: boolean
  diagnosticsId?: string | null
  testerId?: string | null
  lastCheckedAt?: number
  lastAutomaticCheckDay?: string
  lastKnownMinimumVersion?: string | null
  lastConfirmedGoodVersion?: string
  pendingUpdate?: PendingUpdate | null
  installedHistory?: Installed[]
  installAttempts?: Record<string, number>
}

export type Phase = 'checking' | 'downloading' | 'installing'
export type Verdict = 'up to date' | 'unreachable' | 'unverified' | 'not installed'

/** Gives what a restart has to wait for, such as "your terminals are closed", or nothing if it would lose nothing. */
export type FindObstacle = (isPressed: boolean) => Promise<string | undefined>

export const useUpdates = create<{
  /** The version that is running. */
  version: string
  /** Only a "program" updates itself. Null in a build without keys to verify releases, undefined until it is known. */
  bundleType?: 'program' | 'system' | null
  record: Partial<UpdateState>
  phase?: Phase
  /** How the last piece of work ended. */
  verdict?: Verdict
  findObstacle: FindObstacle
  /** The last answer of `findObstacle`. */
  waitsUntil?: string
}>(() => ({ version: '', record: {}, findObstacle: async () => 'velith has started' }))

const place = { store: 'update-state.local.json', key: 'updateState' }
export const mostAttempts = 3

/** Gives a function that takes pieces of work and runs them one after the other. */
function queue() {
  let last: Promise<unknown> = Promise.resolve()
  return <T>(work: () => Promise<T>): Promise<T> => (last = last.then(work, work)) as Promise<T>
}

/** Loading, checking, downloading and installing never overlap, so that loading never prunes a new download. */
export const inTurn = queue()
const inWritingOrder = queue()

/** The change is on the disk when the promise resolves. */
export function changeRecord(changes: (record: Partial<UpdateState>) => Partial<UpdateState>) {
  return inWritingOrder(async () => {
    const before = useUpdates.getState().record
    const record = { ...before, ...changes(before) }
    if (JSON.stringify(record) === JSON.stringify(before)) return
    await callCommand('plugin:store|set', { ...place, value: record })
    useUpdates.setState({ record })
  })
}

export const changePending = (changes: Partial<PendingUpdate>) =>
  changeRecord(({ pendingUpdate }) =>
    pendingUpdate ? { pendingUpdate: { ...pendingUpdate, ...changes } } : {},
  )

export const noFile = { downloadedArtifactPath: null, downloadedArtifactSha256: null }

function takeStored(value: unknown) {
  useUpdates.setState({ record: value && typeof value === 'object' && !Array.isArray(value) ? value : {} })
}

export const loadUpdateState = () =>
  inTurn(async () => {
    const [version, bundleType] = await Promise.all([
      callCommand('plugin:app|version'),
      callCommand('plugin:app|bundle_type'),
      listenEvent('store-changed', ({ payload }) => {
        if (payload.store === place.store && payload.key === place.key) takeStored(payload.value)
      }),
    ])
    useUpdates.setState({ version, bundleType })
    takeStored(await callCommand('plugin:store|get', place))
    if (!isMainWindow()) return
    await changeRecord(record => ({
      activeChannel:
        record.activeChannel ?? environment?.buildChannel ?? (isPreRelease(version) ? 'beta' : 'stable'),
      installRing: record.installRing ?? 'public',
      rolloutNumber: record.rolloutNumber ?? Math.floor(Math.random() * 100),
      automaticChecks: record.automaticChecks ?? true,
      telemetryOptIn: record.telemetryOptIn ?? false,
    }))
    const keep = useUpdates.getState().record.pendingUpdate?.downloadedArtifactPath ?? null
    await callCommand('update_prune_downloaded_artifacts', { keep }).catch(failure =>
      console.warn('[UpdateManager] Failed to prune downloads:', failure),
    )
  })

/** An update that is running by now stays in the record as pending until it is confirmed: the crash guard needs it. */
export const reconcilePendingUpdateOnLaunch = () =>
  inTurn(async () => {
    const { version, bundleType } = useUpdates.getState()
    if (!isMainWindow() || !version) return
    await changeRecord(({ pendingUpdate: pending, installedHistory = [] }) => {
      const running = { currentVersion: version }
      if (!pending) return running
      const hasArrived = pending.targetVersion === version
      if (bundleType !== 'program' || !(hasArrived || compareVersions(pending.targetVersion, version) > 0))
        return { ...running, pendingUpdate: null }
      if (!hasArrived) return running
      const entry = { version, installedAt: Date.now(), confirmedAt: null }
      return {
        ...running,
        pendingUpdate: { ...pending, ...noFile, installMode: 'now', installScheduled: true },
        installedHistory:
          installedHistory[0]?.version === version
            ? installedHistory
            : [entry, ...installedHistory].slice(0, 3),
      }
    })
    const { record } = useUpdates.getState()
    const news = rollbackNews(record, version)
    if (news && record.pendingUpdate?.targetVersion === version) toast.warning(news, { duration: Infinity })
  })

export function rollbackNews({ installedHistory }: Partial<UpdateState>, version: string) {
  const last = installedHistory?.[0]
  if (last?.version === version && last.rolledBackFromVersion)
    return `velith ${last.rolledBackFromVersion} kept failing, so velith went back to ${version}.`
}

export const isGivenUp = ({ installAttempts }: Partial<UpdateState>, version: string) =>
  (installAttempts?.[version] ?? 0) >= mostAttempts

type Known = { record: Partial<UpdateState>; version: string }

/** The pending update, unless it runs already. */
export const comingUpdate = ({ record: { pendingUpdate }, version }: Known) =>
  pendingUpdate && pendingUpdate.targetVersion !== version ? pendingUpdate : undefined

/** The version that is downloaded, and is installed as soon as the person says so. */
export function readyVersion(known: Known) {
  const update = comingUpdate(known)
  if (
    update?.downloadedArtifactPath &&
    !update.installScheduled &&
    !isGivenUp(known.record, update.targetVersion)
  )
    return update.targetVersion
}

/** The mandatory update before which nothing new can be connected. */
export function dueUpdate() {
  const pending = useUpdates.getState().record.pendingUpdate
  if (!pending?.installScheduled || pending.installMode !== 'deadline') return undefined
  return (pending.deadlineAt ?? pending.downloadedAt ?? 0) > Date.now() ? undefined : pending
}

/** Throws while a mandatory update is due. The back end tests the same, but only after the password was asked for. */
export function ensureMandatoryUpdateGateAllows(action: string) {
  const pending = dueUpdate()
  if (!pending) return
  if (!isMainWindow()) void reopenMainWindow() // its page installs the update
  throw new Error(
    `A mandatory update to version ${pending.targetVersion} is ready to install. Finish current work and let the update install before starting a new ${action}.`,
  )
}
