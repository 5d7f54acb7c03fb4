import { emitEvent, shell } from '@/bridge'

/** In the main window: hears what the person does to hosts on this device, as opposed to what arrives from elsewhere. */
export interface OwnChangeListener {
  /** These hosts, or all that lie in these folders, were made in a folder or moved there. */
  placed(ids: readonly string[]): void
  removed(ids: readonly string[]): void
}

export const ownChangeListeners = new Set<OwnChangeListener>()

export function tellOwnChange(what: keyof OwnChangeListener, ids: readonly string[]) {
  for (const listener of ownChangeListeners) listener[what](ids)
  if (what === 'placed' && shell().label !== 'main')
    emitEvent('hosts-placed', ids).catch(failure =>
      console.error('[Hosts] Could not tell the main window of placed hosts:', failure),
    )
}
