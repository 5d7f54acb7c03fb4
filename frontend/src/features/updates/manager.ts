// Finds, fetches and installs updates, in the main window's page and one thing at a time.
import { callCommand, errorText } from '@/bridge'
import {
  meansDamagedUpdate,
  meansForgedUpdate,
  meansLostUpdate,
  meansNoReleaseService,
} from '@/bridge/failure-texts'
import { toast } from '@/ui/notices'

import { comesByItself, endpointFor, fetchCandidates, isSigned, type Candidate } from './releases'
import {
  changePending,
  changeRecord,
  comingUpdate,
  dueUpdate,
  inTurn,
  isGivenUp,
  mostAttempts,
  noFile,
  readyVersion,
  useUpdates,
  type PendingUpdate,
  type Phase,
  type Verdict,
} from './state'
import { readyText, scheduledText, verdictTexts } from './words'

const { getState: now, setState: show } = useUpdates
const notice = 'update'

/** The version whose file this page has put in the program's place. */
let installed: string | undefined
let announced: string | undefined
/** When the last automatic check began, also a failed one: the timer asks a service that is down once an hour. */
let lastTry = -Infinity
const hour = 3_600_000

const isForged = (failure: unknown) => meansForgedUpdate(errorText(failure))
const isDamaged = (failure: unknown) => meansDamagedUpdate(errorText(failure))
const isUnreached = (failure: unknown) => meansNoReleaseService(errorText(failure))

function verdictOn(failure: unknown): Verdict {
  if (isForged(failure) || isDamaged(failure)) return 'unverified'
  return isUnreached(failure) ? 'unreachable' : 'not installed'
}

const setAttempts = (version: string, count: number) =>
  changeRecord(({ installAttempts }) => ({ installAttempts: { ...installAttempts, [version]: count } }))

function work(task: () => Promise<unknown>) {
  return inTurn(async () => {
    if (now().bundleType !== 'program') return
    try {
      await task()
    } catch (failure) {
      console.error('[UpdateManager] Update failed:', failure)
      show({ verdict: verdictOn(failure) })
    } finally {
      show({ phase: undefined })
    }
  })
}

export const runAutomaticUpdateCheck = (reason: 'app-start' | 'network-restored' | 'new-day') =>
  work(async () => {
    const { automaticChecks, lastAutomaticCheckDay, pendingUpdate } = now().record
    const today = new Date().toLocaleDateString('sv') // which writes 2026-01-31
    const isDone = lastAutomaticCheckDay === today || (reason === 'new-day' && Date.now() - lastTry < hour)
    if (automaticChecks && !isDone && !pendingUpdate?.installScheduled) {
      lastTry = Date.now()
      await check({ day: today }).catch(failure =>
        console.warn(`[Protected Layout] Update check failed (${reason}):`, failure),
      )
      await install({ isPressed: false })
    }
    announce()
  })

export const checkForUpdates = () =>
  work(async () => {
    show({ verdict: undefined })
    show({ verdict: await check({}) })
    announced = comingUpdate(now())?.targetVersion // needs no notice: whoever pressed the button sees it there
    await install({ isPressed: false })
  })

export const installPendingUpdateIfReady = () => work(() => install({ isPressed: false }))

/** The person has said when the pending update is to be installed. */
export const scheduleInstall = (installMode: 'now' | 'on_quit') => work(() => schedule(installMode))

/** Checks, downloads, installs and restarts in one go. */
export async function updateNow(reason: string, { onPhase }: { onPhase?: (phase: Phase) => void } = {}) {
  console.info(`[UpdateManager] Updating now (${reason})`)
  const stop = useUpdates.subscribe(
    ({ phase }, before) => phase && phase !== before.phase && onPhase?.(phase),
  )
  await work(async () => {
    show({ verdict: undefined })
    show({ verdict: await check({}) })
    if (!now().verdict) await schedule('now')
  }).finally(stop)
  const { verdict, bundleType } = now()
  if (verdict === 'up to date') return { outcome: 'none' } as const
  if (verdict || bundleType !== 'program')
    return { outcome: 'failed', error: verdict ?? 'this copy does not update itself' } as const
  return { outcome: 'installing' } as const
}

/** Call it when the running version has been in use for a while. */
export const confirmPendingUpdateOnHealthyStartup = () =>
  changeRecord(({ pendingUpdate, installedHistory }) => {
    const { version } = now()
    if (pendingUpdate?.targetVersion !== version) return {}
    return {
      pendingUpdate: null,
      lastConfirmedGoodVersion: version,
      installedHistory: installedHistory?.map((entry, i) =>
        i === 0 && entry.version === version ? { ...entry, confirmedAt: Date.now() } : entry,
      ),
    }
  })

/** The notice about a ready update goes when none is ready any more. */
useUpdates.subscribe((state, before) => {
  if (readyVersion(before) && !readyVersion(state)) toast.dismiss(notice)
})

function announce() {
  const update = comingUpdate(now())
  const { waitsUntil } = now()
  if (!update || update.targetVersion === announced) return
  if (readyVersion(now()))
    toast.info(readyText(update.targetVersion), {
      id: notice,
      duration: Infinity,
      action: { label: 'Restart and update', onClick: () => void restartFromNotice() },
    })
  else if (update.installScheduled && waitsUntil)
    toast.info(scheduledText(update, waitsUntil), { duration: 15_000 })
  else return
  announced = update.targetVersion
}

async function restartFromNotice() {
  await scheduleInstall('now')
  if (now().verdict) return void toast.error(verdictTexts[now().verdict!])
  announced = undefined
  announce()
}

/**
 * Looks for an update and downloads it. Gives nothing if one is pending afterwards, and else the reason. With a `day`
 * it is the automatic check, which throws if the service can't be reached.
 */
async function check({ day }: { day?: string }): Promise<Verdict | undefined> {
  show({ phase: 'checking' })
  let candidates: Candidate[]
  try {
    candidates = await fetchCandidates()
  } catch (failure) {
    if (day) throw failure
    console.warn('[UpdateManager] Update check failed:', failure)
    return 'unreachable'
  }
  const waiting = comingUpdate(now())
  const isWithdrawn =
    waiting &&
    !waiting.installScheduled &&
    !candidates.some(({ manifest }) => manifest.release.version === waiting.targetVersion)
  await changeRecord(() => ({
    lastCheckedAt: Date.now(),
    ...(day && { lastAutomaticCheckDay: day }),
    ...(isWithdrawn && { pendingUpdate: null }),
  }))

  let verdict: Verdict = 'up to date'
  for (const candidate of day ? candidates.filter(comesByItself) : candidates) {
    const { version } = candidate.manifest.release
    try {
      if (!(await isSigned(candidate))) throw new Error('checksum_mismatch: The manifest does not verify')
      await take(candidate)
      show({ verdict: undefined })
      return undefined
    } catch (failure) {
      if (verdictOn(failure) !== 'unverified') throw failure
      console.warn(`[UpdateManager] Refused ${version}:`, errorText(failure))
      if (isForged(failure)) await setAttempts(version, mostAttempts)
      verdict = 'unverified'
    }
  }
  return verdict
}

async function take(candidate: Candidate) {
  const { id, version, mandatory, mandatoryBy, minimumVersion } = candidate.manifest.release
  await changeRecord(() => ({ lastKnownMinimumVersion: minimumVersion ?? null }))
  const before = comingUpdate(now())
  const isTriedAgain = isGivenUp(now().record, version)
  const same = before?.targetVersion === version ? before : undefined
  const isThere = same?.downloadedArtifactSha256 === candidate.sha256 && !isTriedAgain
  const file = isThere ? undefined : await download(candidate)
  const deadlineAt = mandatoryBy ?? (mandatory ? Date.now() : null)
  const pendingUpdate: PendingUpdate = {
    ...noFile,
    downloadedAt: null,
    installScheduled: false,
    installMode: 'now',
    ...same,
    releaseId: id,
    targetVersion: version,
    deadlineAt,
    ...file,
    ...(deadlineAt !== null && { installScheduled: true, installMode: 'deadline' }),
  }
  if (isTriedAgain) await setAttempts(version, 0)
  await changeRecord(() => ({ pendingUpdate }))
}

async function download({ manifest: { release }, sha256: expectedSha256 }: Candidate) {
  show({ phase: 'downloading' })
  const { path, sha256 } = await callCommand('update_download_artifact', {
    payload: {
      endpoint: endpointFor(release.version),
      expectedVersion: release.version,
      releaseId: release.id,
      expectedSha256,
    },
  })
  return { downloadedArtifactPath: path, downloadedArtifactSha256: sha256, downloadedAt: Date.now() }
}

async function schedule(installMode: 'now' | 'on_quit') {
  const update = comingUpdate(now())
  if (!update) return
  show({ verdict: undefined })
  await setAttempts(update.targetVersion, 0)
  await changePending({ installScheduled: true, installMode })
  await install({ isPressed: true })
}

async function install({ isPressed }: { isPressed: boolean }) {
  const update = comingUpdate(now())
  if (!update?.installScheduled) return
  const restarts = update.installMode !== 'on_quit'
  const mustWait = async () => {
    const waitsUntil = await now().findObstacle(isPressed)
    show({ waitsUntil })
    return waitsUntil !== undefined
  }
  if (installed !== update.targetVersion) {
    if (isGivenUp(now().record, update.targetVersion)) return changePending({ installScheduled: false })
    if (restarts && (await mustWait())) return
    await attemptInstall(update)
    // The attempts are counted against an update that restarts velith again and again. This one waits for the next start,
    // and each new page of the main window asks for it anew.
    if (!restarts) await setAttempts(update.targetVersion, 0)
  }
  // Work may have begun while the file was installed.
  if (restarts && !(await mustWait())) await callCommand('plugin:process|restart')
}

async function attemptInstall(update: PendingUpdate) {
  const version = update.targetVersion
  // Saved first: an attempt that ends the program counts too.
  await setAttempts(version, (now().record.installAttempts?.[version] ?? 0) + 1)
  try {
    const file = update.downloadedArtifactPath ? update : await downloadAgain(version)
    show({ phase: 'installing', verdict: undefined })
    await callCommand('update_install_downloaded', {
      payload: {
        endpoint: endpointFor(version),
        expectedVersion: version,
        expectedSha256: file.downloadedArtifactSha256 ?? '',
        artifactPath: file.downloadedArtifactPath ?? '',
      },
    })
    installed = version
  } catch (failure) {
    const isLost = meansLostUpdate(errorText(failure))
    if (isDamaged(failure) || isLost) await changePending(noFile)
    if (isForged(failure)) await setAttempts(version, mostAttempts)
    if (isGivenUp(now().record, version)) await changePending({ installScheduled: false })
    // Without a network an update waits. Only one that keeps people from connecting is put off after some attempts, and
    // the next check offers it again.
    if (isUnreached(failure) && !dueUpdate() && !(await answers())) await setAttempts(version, 0)
    throw failure
  }
}

/** A release service that answers, but not for the waiting version, must not keep later ones from being found. */
const answers = () =>
  fetchCandidates().then(
    () => true,
    () => false,
  )

async function downloadAgain(version: string) {
  const candidates = await fetchCandidates().catch(failure => {
    throw new Error(`Failed to check updater endpoint: ${errorText(failure)}`)
  })
  for (const candidate of candidates) {
    if (candidate.manifest.release.version !== version || !(await isSigned(candidate))) continue
    const file = await download(candidate)
    await changePending(file)
    return file
  }
  throw new Error(`The release service no longer offers ${version}`)
}
