import { callCommand } from './commands'
import type { Events as BackEndEvents, SftpSessionInfo } from './commands.gen'
import { shell } from './shell'

export type RecordType = 'host' | 'folder' | 'ssh-key' | 'identity' | 'fingerprint'

/** Events of the shell, and those that windows send each other. */
interface Events extends BackEndEvents {
  'window-resized': { width: number; height: number }
  'window-moved': { x: number; y: number }
  'window-close-requested': null
  'window-drag-enter': { paths: string[]; position: { x: number; y: number } }
  'window-drag-over': { position: { x: number; y: number } }
  'window-drag-drop': { paths: string[]; position: { x: number; y: number } }
  'window-drag-leave': null
  'download-finished': { name: string; path: string }
  'download-failed': { name: string; error: string }
  'store-changed': { store: string; key: string; value: unknown; exists: boolean }
  'settings-shortcuts-changed': null
  'sftp://file-saved': { sessionId: string; remotePath: string; originTabId: string | null }
  /** This file session has become root, or given it back, at the wish of a window that needn't have its file tab. */
  'sftp://privilege-switched': SftpSessionInfo
  /** Tells the back end that the sender's page shows this file session from now on. */
  'sftp://file-session-taken-over': string
  /** `label` names the window that wrote the records, and so has them already. */
  'records-changed': { type: RecordType; ids: readonly string[]; label?: string }
  /**
   * Another window tells the main one that the person has created or moved these hosts or folders. It comes after
   * "records-changed".
   */
  'hosts-placed': readonly string[]
  'sync://queue-recount-request': null
  'teams-changed': null
  'main-window:reload-teams': null
  'main-window:adopt-rotated-team-key': { teamId: string }
  /** `name` is the one that the person has opened: where a link leads, the server decides. */
  'sftp://download-wanted': { sessionId: string; remotePath: string; name: string }
  'tab-state-wanted': { tabId: string; label: string }
  'tab-state': { tabId: string; state: unknown }
  'tab-state-taken': { tabId: string }
  /** Asks a window to close. It is repeated, with the same id, until the window has closed or was kept. */
  'window-close-wanted': { wishId: string }
  /** The person has cancelled the closing of this window. */
  'window-kept': { windowId: string }
  /** The main window's page hears the next two events from now on. */
  'main-window:listens': null
  'main-window:show-hosts': null
  'main-window:open-settings': { section: string | null }
}

export type EventTarget = { kind: 'Any' } | { kind: 'AnyLabel' | 'Window'; label: string }
export type EventMessage<T> = { event: string; id: number; payload: T }
export type EventHandler<T> = (message: EventMessage<T>) => void
export type Release = () => Promise<void>

/** Hears an event that is sent to all windows, or to the window that the target names. */
export async function listenEvent<K extends keyof Events>(
  event: K,
  handler: EventHandler<Events[K]>,
  target?: string | EventTarget,
): Promise<Release> {
  const number = shell().register(handler)
  try {
    const eventId = await callCommand('plugin:event|listen', {
      event,
      target:
        target === undefined
          ? { kind: 'Any' }
          : typeof target === 'string'
            ? { kind: 'AnyLabel', label: target }
            : target,
      handler: number,
    })
    return async () => {
      shell().unregister(number)
      await callCommand('plugin:event|unlisten', { event, eventId })
    }
  } catch (failure) {
    shell().unregister(number)
    throw failure
  }
}

/** Hears an event that is sent to this window. */
export function listenWindowEvent<K extends keyof Events>(
  event: K,
  handler: EventHandler<Events[K]>,
): Promise<Release> {
  return listenEvent(event, handler, { kind: 'Window', label: shell().label })
}

/** Hears the first event of the name and no other. */
export function listenEventOnce<K extends keyof Events>(
  event: K,
  handler: EventHandler<Events[K]>,
): Promise<Release> {
  let heard = false
  const release = listenEvent(event, message => {
    if (heard) return
    heard = true
    void release.then(release => release()).catch(() => {})
    handler(message)
  })
  return release
}

export async function emitEvent<K extends keyof Events>(event: K, payload: Events[K]): Promise<void> {
  await callCommand('plugin:event|emit', { event, payload })
}

export async function emitEventTo<K extends keyof Events>(
  label: string,
  event: K,
  payload: Events[K],
): Promise<void> {
  await callCommand('plugin:event|emit_to', { target: { kind: 'AnyLabel', label }, event, payload })
}
