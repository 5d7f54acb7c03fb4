// The device proves itself once to each server and account, and not each time that the teams are loaded.
import { callCommand, isMainWindow } from '@/bridge'

import { getDataUrl } from './address'

const unrecordedHoldsFor = 600_000
const longestWait = 15_000

interface Outcome {
  pending: Promise<void>
  /** Until when the outcome holds. Without a time it holds until velith ends. */
  until?: number
}

const outcomes = new Map<string, Outcome>()

async function isRecorded(server: string, expectedUserId: string) {
  const { status, body } = await callCommand('device_attest', { server, expectedUserId })
  if (status >= 400) throw new Error(`The server refused the device (${status})`)
  return (body as { recorded?: unknown } | null)?.recorded === true
}

/** Never fails: after a failure the next call tries again. */
export async function ensureDeviceAttested(userId: string): Promise<void> {
  if (!isMainWindow()) return
  const server = getDataUrl()
  const key = `${server}|${userId}`
  const known = outcomes.get(key)
  if (known && (known.until ?? Infinity) > Date.now()) return known.pending

  const late = Promise.withResolvers<never>()
  const timer = setTimeout(() => late.reject(new Error(`No answer within ${longestWait} ms`)), longestWait)
  const outcome: Outcome = {
    pending: Promise.race([isRecorded(server, userId), late.promise])
      .then(recorded => {
        if (!recorded) outcome.until = Date.now() + unrecordedHoldsFor
      })
      .catch(failure => {
        if (outcomes.get(key) !== outcome) return
        outcomes.delete(key)
        console.warn('[Devices] attestation failed:', failure)
      })
      .finally(() => clearTimeout(timer)),
  }
  outcomes.set(key, outcome)
  return outcome.pending
}

export function forgetDeviceAttestation(userId?: string) {
  for (const key of outcomes.keys())
    if (userId === undefined || key.endsWith(`|${userId}`)) outcomes.delete(key)
}
