import type { Orientation, PaneNode } from './types'

/** In parts of the whole area, which has the width and height 1. */
export interface Rect {
  x: number
  y: number
  width: number
  height: number
}

export interface SplitRect extends Rect {
  id: string
  orientation: Orientation
  ratio: number
}

export interface PaneRects {
  panes: Record<string, Rect>
  splits: SplitRect[]
}

/** Where each pane and split is drawn. A divider that is being dragged has a ratio of its own, by split id. */
export function layoutRects(root: PaneNode, ratios: Record<string, number> = {}): PaneRects {
  const rects: PaneRects = { panes: {}, splits: [] }
  const visit = (node: PaneNode, rect: Rect) => {
    if (node.kind === 'leaf') {
      rects.panes[node.tabId] = rect
      return
    }
    const ratio = ratios[node.id] ?? node.ratio
    rects.splits.push({ ...rect, id: node.id, orientation: node.orientation, ratio })
    if (node.orientation === 'row') {
      const width = rect.width * ratio
      visit(node.first, { ...rect, width })
      visit(node.second, { ...rect, x: rect.x + width, width: rect.width - width })
    } else {
      const height = rect.height * ratio
      visit(node.first, { ...rect, height })
      visit(node.second, { ...rect, y: rect.y + height, height: rect.height - height })
    }
  }
  visit(root, { x: 0, y: 0, width: 1, height: 1 })
  return rects
}

/** The rectangle as the style of an element in the area. */
export const boxOf = ({ x, y, width, height }: Rect) => ({
  left: `${x * 100}%`,
  top: `${y * 100}%`,
  width: `${width * 100}%`,
  height: `${height * 100}%`,
})

export type Direction = 'left' | 'right' | 'up' | 'down'

const tolerance = 0.000001

/** The nearest pane in that direction; of equally near ones the one with the longest common edge. */
export function directionalNeighbour(
  panes: Record<string, Rect>,
  tabId: string,
  direction: Direction,
): string | undefined {
  const from = panes[tabId]
  if (!from) return
  let best: { id: string; gap: number; overlap: number } | undefined
  for (const [id, to] of Object.entries(panes)) {
    if (id === tabId) continue
    const gap = gapBetween(from, to, direction)
    const overlap =
      direction === 'left' || direction === 'right' ? overlapInHeight(from, to) : overlapInWidth(from, to)
    if (gap < -tolerance || overlap <= tolerance) continue
    const isBetter =
      !best || gap < best.gap - tolerance || (gap <= best.gap + tolerance && overlap > best.overlap)
    if (isBetter) best = { id, gap, overlap }
  }
  return best?.id
}

function gapBetween(from: Rect, to: Rect, direction: Direction): number {
  switch (direction) {
    case 'left':
      return from.x - (to.x + to.width)
    case 'right':
      return to.x - (from.x + from.width)
    case 'up':
      return from.y - (to.y + to.height)
    case 'down':
      return to.y - (from.y + from.height)
  }
}

function overlapInHeight(a: Rect, b: Rect): number {
  return Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y)
}

function overlapInWidth(a: Rect, b: Rect): number {
  return Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)
}
