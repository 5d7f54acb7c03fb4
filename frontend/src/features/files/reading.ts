// Reads the folders and archives of one pane, and shows only what was asked for last.
import { reasonOf } from '@/bridge'

import { archiveTree } from './archive-tree'
import type { BrowserState, Place } from './browser-state'
import { inNameOrder } from './rows'
import type { Side } from './side'

export type Listing = Pick<BrowserState, 'path' | 'archive' | 'entries' | 'failure'>

export function folderReader(sideOf: () => Side) {
  /** The number of the last listing that was asked for. The answers to earlier ones are dropped. */
  let turn = 0
  let reading: Promise<void> | undefined
  let nextReading: Promise<void> | undefined

  /** An archive is listed once, and kept until it is left. */
  let members: { archive: string; list: ReturnType<typeof archiveTree> } | undefined

  async function listInArchive(archive: string, path: string) {
    if (members?.archive === archive) return members.list(path)
    const mine = turn
    const list = archiveTree(archive, await sideOf().listArchive(archive))
    if (mine === turn) members = { archive, list }
    return list(path)
  }

  function read({ path, archive }: Place, show: (listing: Listing) => void) {
    const mine = ++turn
    nextReading = undefined // it may wait for a slow folder that somebody no longer wants
    if (!archive) members = undefined
    reading = (archive ? listInArchive(archive, path) : sideOf().list(path))
      .then(
        listing => ({
          ...listing,
          entries: inNameOrder(listing.entries),
          archive,
          failure: undefined,
        }),
        failure => ({ path, archive, entries: [], failure: reasonOf(failure) }),
      )
      .then(listing => {
        if (mine !== turn) return
        reading = undefined
        show(listing)
      })
    return reading
  }

  return {
    read,
    /** Reads once more after what is being read now, for all who ask meanwhile. None if nothing is being read. */
    afterThis(readNext: () => Promise<void>): Promise<void> | undefined {
      if (!reading) return undefined
      return (nextReading ??= reading.then(() => {
        nextReading = undefined
        return readNext()
      }))
    },
    /** Nobody waits any more for what is being read. It still shows, unless something else is asked for. */
    endWait: () => void (reading = undefined),
    /** What is being read never shows. */
    drop() {
      turn++
      reading = undefined
    },
  }
}
