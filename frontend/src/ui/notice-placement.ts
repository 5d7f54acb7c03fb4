/** Where the notices stand: beside open dialogs and above what marks itself with `data-toast-avoid`. */

export interface Box {
  left: number
  top: number
  right: number
  bottom: number
}

export interface Surroundings {
  width: number
  height: number
  /** The height of the stack of notices, 0 without any. */
  stack: number
  dialogs: Box[]
  avoided: Box[]
}

export interface Placement {
  side: 'bottom' | 'top'
  /** The distances from the right edge of the window and from the edge of that side. */
  right: number
  inset: number
  behindDialogs: boolean
}

export const noticeWidth = 320
export const noticeGap = 12
export const noticeLimit = 3
const margin = 16
const belowTitleBar = 64

export const defaultPlacement: Placement = {
  side: 'bottom',
  right: margin,
  inset: margin,
  behindDialogs: false,
}

export function stackHeight(notices: number, frontHeight: number): number {
  return notices === 0 ? 0 : frontHeight + (Math.min(notices, noticeLimit) - 1) * noticeGap
}

export function placeNotices({ width, height, stack, dialogs, avoided }: Surroundings): Placement {
  if (stack === 0) return defaultPlacement

  let inset = margin
  for (const box of [...avoided].sort((a, b) => b.bottom - a.bottom)) {
    const besideColumn = box.right <= width - noticeWidth - margin || box.left >= width - margin
    if (!besideColumn && box.bottom > height - inset - stack && box.top < height)
      inset = Math.max(inset, height - box.top + margin)
  }

  const isFree = (right: number, boxes: Box[]) =>
    width - right - noticeWidth >= margin &&
    boxes.every(
      box => box.right <= width - right - noticeWidth - margin || box.left >= width - right + margin,
    )
  const within = (top: number, bottom: number) => (box: Box) => box.bottom > top && box.top < bottom

  const blockers = dialogs.filter(within(height - inset - stack, height - inset))
  if (isFree(margin, blockers)) return { ...defaultPlacement, inset }
  const besideDialogs = width - Math.min(width, ...blockers.map(box => box.left)) + margin
  if (isFree(besideDialogs, blockers)) return { ...defaultPlacement, right: besideDialogs, inset }

  const topEnd = belowTitleBar + stack + margin
  if (topEnd <= height && isFree(margin, [...dialogs, ...avoided].filter(within(belowTitleBar, topEnd))))
    return { ...defaultPlacement, side: 'top', inset: belowTitleBar }
  return { ...defaultPlacement, inset, behindDialogs: true }
}
