// The real window for benchmarks, and counts of what its page does.
import { folder } from './compare.mjs'

export { counting } from '../tests/window/counting.mjs'

process.env.VELITH_PROGRAM = `${folder}/velith-automation`
process.env.SSH_SERVER = `${folder}/tests/window/ssh_server`
export const { openWindow, pause, until } = await import('../tests/window/driver.mjs')

/** A count in the columns of the ratios. */
export const printCount = (name, count, most) =>
  console.log(`${name.padEnd(44)}${String(count).padStart(6)}   at most ${most}`)
