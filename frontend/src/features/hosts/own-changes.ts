/** Hears what the person does to hosts in this window, as opposed to what arrives from elsewhere. */
export interface OwnChangeListener {
  /** These hosts, or all that lie in these folders, were made in a folder or moved there. */
  placed(ids: readonly string[]): void
  removed(ids: readonly string[]): void
}

export const ownChangeListeners = new Set<OwnChangeListener>()

export function tellOwnChange(what: keyof OwnChangeListener, ids: readonly string[]) {
  for (const listener of ownChangeListeners) listener[what](ids)
}
