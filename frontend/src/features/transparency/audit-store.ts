import { create } from 'zustand'

import type { Commands } from '@/bridge'

export type SelfAudit = Commands['km_kt_self_audit']['answer']

export const useAudits = create(() => ({
  last: undefined as SelfAudit | undefined,
  /** The last outcome other than "deferred": a log that doesn't answer takes no warning away. */
  decided: undefined as SelfAudit | undefined,
  /** The people whose keys the log has promised and not shown in time, by email where that is known. */
  broken: [] as readonly string[],
}))

export interface Warning {
  title: string
  detail: string
}

export function warningsOf({ decided, broken }: ReturnType<typeof useAudits.getState>): Warning[] {
  return [
    decided?.outcome === 'foreign' && {
      title: 'Keys that are not yours were published for your account.',
      detail: 'What others sealed for you may have been read. Tell them, and compare safety numbers.',
    },
    decided?.outcome === 'unproven' && {
      title: "The server's keys for you could not be checked.",
      detail: decided.reason,
    },
    ...broken.map(person => ({
      title: `The server's log has not shown the keys for ${person} yet.`,
      detail: 'Compare safety numbers with them.',
    })),
  ].filter(warning => warning !== false)
}
