const allBits = 0o777

/** "rw-r--r--" is 0o644. */
export const modeOf = (permissions: string) =>
  [...permissions].reduce((mode, letter) => mode * 2 + (letter === '-' ? 0 : 1), 0)

/**
 * The nine boxes for one or many entries. `mixed` has the bits in which the entries differ: each entry keeps its own
 * until somebody clicks the box.
 */
export interface Boxes {
  on: number
  mixed: number
}

export function boxesOf(modes: readonly number[]): Boxes {
  const inAll = modes.reduce((bits, mode) => bits & mode, allBits)
  const inAny = modes.reduce((bits, mode) => bits | mode, 0)
  return { on: inAll, mixed: inAny & ~inAll }
}

export const withBox = ({ on, mixed }: Boxes, bit: number, isOn: boolean): Boxes => ({
  on: isOn ? on | bit : on & ~bit,
  mixed: mixed & ~bit,
})

export const applyBoxes = ({ on, mixed }: Boxes, mode: number) => on | (mode & mixed)

/** Empty while the entries differ. */
export const octalOf = ({ on, mixed }: Boxes) => (mixed ? '' : on.toString(8).padStart(3, '0'))

/** "640" or "0640"; special bits can't be set. */
export const parseOctal = (text: string): Boxes | undefined =>
  /^0?[0-7]{3}$/.test(text) ? { on: parseInt(text, 8), mixed: 0 } : undefined
