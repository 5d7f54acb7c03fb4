const nineBits = 0o777
/** Set-user-ID, set-group-ID and sticky. */
const specialBits = 0o7000

/** "rw-r--r--" is 0o644, and "rwxr-sr-x" is 0o2755. */
export function modeOf(permissions: string) {
  const bitsOf = (letters: string[], isSet: RegExp) =>
    letters.reduce((bits, letter) => bits * 2 + (isSet.test(letter) ? 1 : 0), 0)
  const letters = [...permissions]
  const special = letters.filter((_, place) => place % 3 === 2)
  return bitsOf(special, /[st]/i) * 0o1000 + bitsOf(letters, /[rwxst]/)
}

/**
 * The bits for one or many entries. Each entry keeps its own in `kept`: those in which the entries differ, until
 * somebody clicks the box, and the special ones, until somebody writes four digits.
 */
export interface Boxes {
  on: number
  kept: number
}

export function boxesOf(modes: readonly number[]): Boxes {
  const inAll = modes.reduce((bits, mode) => bits & mode)
  const inAny = modes.reduce((bits, mode) => bits | mode)
  return { on: inAll, kept: (inAny & ~inAll) | specialBits }
}

export const isMixed = ({ kept }: Boxes, bit = nineBits) => (kept & bit) !== 0

export const withBox = ({ on, kept }: Boxes, bit: number, isOn: boolean): Boxes => ({
  on: isOn ? on | bit : on & ~bit,
  kept: kept & ~bit,
})

/** Four digits when there is a special bit, or when somebody has written four. Empty while the entries differ. */
export const octalOf = (boxes: Boxes) =>
  isMixed(boxes) ? '' : boxes.on.toString(8).padStart(boxes.kept & specialBits ? 3 : 4, '0')

/** "640" leaves the special bits as they are, "0640" removes them. */
export const parseOctal = (text: string): Boxes | undefined =>
  /^[0-7]{3,4}$/.test(text) ? { on: parseInt(text, 8), kept: text.length === 3 ? specialBits : 0 } : undefined
