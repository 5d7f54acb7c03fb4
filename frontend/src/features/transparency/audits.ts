// Whether the server's log holds the account's own keys, and those of other people that it has promised to add.
import { callCommand } from '@/bridge'
import type { KtAuditProgress, SafetyMark } from '@/bridge/commands.gen'

import { readMetadata, writeMetadata } from '../account/metadata'
import type { SyncRun } from '../sync/run'
import { useAudits } from './audit-store'
import { knownEmail, prepareKeys } from './own-keys'

const outcomeKey = ({ userId }: SyncRun) => `audit_outcome:${userId}`

/** Loads the outcome from before a restart: else a server that was caught could end the warning by keeping silent. */
async function recallOutcome(run: SyncRun) {
  if (useAudits.getState().decided) return
  const stored = await readMetadata(outcomeKey(run))
  run.check()
  if (stored) useAudits.setState({ decided: JSON.parse(stored) })
}

/** Runs all audits. True when the log was clean and reached further than this device had checked before. */
export async function runAudits(run: SyncRun): Promise<boolean> {
  await recallOutcome(run)
  const { userId } = run
  const answerTo = (path: string) => run.ask(path).catch(() => null)
  // The audit also runs when the server doesn't answer: a pinned log has three days to do so, and counts as unproven
  // after that.
  const own = await prepareKeys(run).catch(async failure => {
    if (await callCommand('km_kt_log_pinned', { userId }))
      return { encryptedPrivateKey: '', privateKeyNonce: '' }
    throw failure
  })

  const from = await callCommand('km_kt_self_audit_from', { userId })
  const last = await callCommand('km_kt_self_audit', {
    userId,
    encryptedX25519PrivateKey: own.encryptedPrivateKey,
    x25519PrivateKeyNonce: own.privateKeyNonce,
    answer: await answerTo(`/api/kt/self?fromRevision=${from ?? 0}`),
  })
  run.check()
  if (last.outcome !== 'deferred') await writeMetadata(outcomeKey(run), JSON.stringify(last))
  run.check()
  useAudits.setState(last.outcome === 'deferred' ? { last } : { last, decided: last })

  const broken = []
  for (const { person, fromRevision } of await callCommand('km_kt_promises', { userId })) {
    const answer = await answerTo(
      `/api/kt/label?userId=${encodeURIComponent(person)}&fromRevision=${fromRevision}`,
    )
    const verdicts = await callCommand('km_kt_promise_audit', { userId, person, answer })
    if (verdicts.some(({ outcome }) => outcome === 'broken'))
      broken.push((await knownEmail(run, person)) ?? person)
  }
  run.check()
  useAudits.setState({ broken })
  return last.outcome === 'clean' && (last.newest ?? -1) > (from ?? -1)
}

interface Carried {
  safetyMarks?: SafetyMark[]
  ktAudit?: KtAuditProgress
}

/** Takes what the account's other devices have put into the settings record, and gives what this one adds. */
export async function exchangeWithDevices(
  { userId }: SyncRun,
  { safetyMarks = [], ktAudit }: Carried,
): Promise<Carried> {
  if (safetyMarks.length > 0) await callCommand('km_safety_adopt_marks', { userId, marks: safetyMarks })
  const carried = new Map(safetyMarks.map(mark => [mark.person, mark]))
  // Marks that are newer here are added, but none is taken out: devices whose clocks differ would take each other's
  // marks out without end.
  const newer = (await callCommand('km_safety_marks', { userId })).filter(
    ({ person, updatedAt }) => updatedAt > (carried.get(person)?.updatedAt ?? -1),
  )
  for (const mark of newer) carried.set(mark.person, mark)
  const progress = await callCommand('km_kt_audit_progress', { userId })
  const lead = (progress?.revision ?? -1) - (ktAudit?.revision ?? -1)
  if (lead < 0) await callCommand('km_kt_adopt_audited', { userId, token: ktAudit!.token })
  return {
    ...(newer.length > 0 && { safetyMarks: [...carried.values()] }),
    ...(lead > 0 && { ktAudit: progress! }),
  }
}
