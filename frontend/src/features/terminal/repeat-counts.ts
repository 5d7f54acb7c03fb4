import type { Terminal } from '@xterm/xterm'

/** The public parser hands out copies of the parameters, which can't be changed. */
interface Internals {
  _core: {
    registerCsiHandler(id: { final: string }, handler: (given: { params: Int32Array }) => boolean): void
  }
}

/**
 * xterm.js carries these control sequences (ECMA-48) out as many times as their count says, up to two billion. Beyond
 * the size of the screen a count changes nothing that can be seen.
 */
export function boundRepeatCounts(term: Terminal) {
  const bounds = {
    b: () => term.cols * term.rows, // REP
    IZ: () => term.cols, // CHT, CBT
    LMST: () => term.rows, // IL, DL, SU, SD
  }
  for (const [finals, bound] of Object.entries(bounds))
    for (const final of finals)
      (term as unknown as Internals)._core.registerCsiHandler({ final }, ({ params }) => {
        params[0] = Math.min(params[0]!, bound())
        return false // its own handler follows
      })
}
