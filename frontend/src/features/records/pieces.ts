// A team can have 100,000 records. The window would stand still while all of them are read or opened at once.
import { currentUserId } from '../account/store'
import type { RecordTable } from './kinds'
import { findAll, query } from './records'

interface Size {
  id: string
  teamId: string | null
  /** How many characters its sealed content has. */
  size: number
}

const columns = `"id", "teamId", length("encryptedPayload") AS "size"`
const mostRows = 250
const mostContent = 500_000

/** An entry with a note of a million words still opens. */
const largest = 20_000_000

const mostSizes = 5000

async function sizesOfAll(table: RecordTable): Promise<Size[]> {
  const sizes: (Size & { place: number })[] = []
  for (let isDone = false; !isDone;) {
    const next = await query<Size & { place: number }>(
      `SELECT rowid AS "place", ${columns} FROM ${table} WHERE "cacheOwnerUserId" = ?1 AND rowid > ?2
       ORDER BY rowid LIMIT ${mostSizes}`,
      [currentUserId(), sizes.at(-1)?.place ?? 0],
    )
    for (const size of next) sizes.push(size)
    isDone = next.length < mostSizes
  }
  return sizes
}

/** The ids of the account's rows in groups that can be read at once, and the rows that are too large to be opened. */
export async function piecesOf(table: RecordTable, ids?: readonly string[]) {
  const rows = await (ids ? findAll<Size>(table, ids, columns) : sizesOfAll(table))
  const pieces: string[][] = []
  let content = Infinity
  for (const { id, size } of rows.filter(({ size }) => size <= largest)) {
    content += size
    if (content > mostContent || pieces.at(-1)!.length === mostRows) {
      pieces.push([])
      content = size
    }
    pieces.at(-1)!.push(id)
  }
  return { pieces, tooLarge: rows.filter(({ size }) => size > largest) }
}
