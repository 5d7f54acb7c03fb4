import { dayAndTime } from '@/ui/time'

import type { PendingUpdate, Phase, Verdict } from './state'

export const phaseTexts: Record<Phase, string> = {
  checking: 'Checking for an update…',
  downloading: 'Downloading the update…',
  installing: 'Installing the update. velith restarts when it is done.',
}

export const verdictTexts: Record<Verdict, string> = {
  'up to date': 'velith is up to date.',
  unreachable: 'Could not check for updates.',
  unverified: 'The update could not be verified.',
  'not installed': 'The update could not be installed. Please try again.',
}

export const readyText = (version: string) => `velith ${version} is ready to install.`

export function scheduledText(
  { targetVersion, installMode, deadlineAt }: PendingUpdate,
  waitsUntil?: string,
) {
  if (installMode === 'on_quit') return `velith ${targetVersion} takes over when you next start velith.`
  const plan = `velith restarts as ${targetVersion} ${waitsUntil ? `once ${waitsUntil}` : 'in a moment'}.`
  if (installMode !== 'deadline') return plan
  if (deadlineAt === null || deadlineAt <= Date.now())
    return `${plan} This update is mandatory: no new connections can start before it.`
  return `${plan} This update is mandatory: from ${dayAndTime(deadlineAt)} no new connections can start before it.`
}
