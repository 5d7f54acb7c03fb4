import { create } from 'zustand'
import { combine } from 'zustand/middleware'

/** A host on the way to the target, and how far the connection to it has got. */
export interface JumpStep {
  hostId: string
  hostName: string
  /** The address to which the connection goes. The host's record can have another one by now. */
  hostname: string
  port: number
  stage: 'connecting' | 'verified' | 'signedIn'
}

export interface FingerprintMismatch {
  hostId: string
  hostName: string
  hostname: string
  port: number
  keyType: string
  fingerprint: string
  expected: string | null
}

export interface Connection {
  connectionId: string
  jumpRoute?: JumpStep[]
  fingerprintMismatch?: FingerprintMismatch
}

/** What this window alone knows of the connections behind its tabs. */
export const useConnectionStore = create(
  combine({ connections: {} as Record<string, Connection> }, (set, get) => {
    const change = (tabId: string, part: Partial<Connection>) => {
      const known = get().connections[tabId]
      if (known) set({ connections: { ...get().connections, [tabId]: { ...known, ...part } } })
    }
    return {
      setConnectionId: (tabId: string, connectionId: string) =>
        set(({ connections }) => ({
          connections: { ...connections, [tabId]: { ...connections[tabId], connectionId } },
        })),
      putConnection: (tabId: string, connection: Connection) =>
        set(({ connections }) => ({ connections: { ...connections, [tabId]: connection } })),
      setJumpRoute: (tabId: string, jumpRoute: JumpStep[] | undefined) => change(tabId, { jumpRoute }),
      setFingerprintMismatch: (tabId: string, fingerprintMismatch: FingerprintMismatch | undefined) =>
        change(tabId, { fingerprintMismatch }),
      clearTab: (tabId: string) =>
        set(({ connections: { [tabId]: _, ...connections } }) => ({ connections })),
      reset: () => set({ connections: {} }),
      getConnectionId: (tabId: string) => get().connections[tabId]?.connectionId,
      getJumpRoute: (tabId: string) => get().connections[tabId]?.jumpRoute,
      getFingerprintMismatch: (tabId: string) => get().connections[tabId]?.fingerprintMismatch,
    }
  }),
)
