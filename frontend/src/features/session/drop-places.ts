import type { Rect } from './pane-geometry'
import type { DropSide, PanePlacement } from './types'

interface Point {
  x: number
  y: number
}

/** A drop within so many pixels of the whole area's edge makes a pane that is as long as that edge. */
const edgeBand = 20
/** A point that is further than this share of a pane from all its edges lies in its middle. */
const sideShare = 0.3

/** Where a drop at this point lands. The area and the point are given in pixels. */
export function placementAt(
  panes: Record<string, Rect>,
  area: Rect,
  point: Point,
  draggedId: string,
): PanePlacement | undefined {
  const others = Object.keys(panes).filter(id => id !== draggedId)
  const [edge, toEdge] = nearestSide(area, point)
  if (toEdge < 0 || others.length === 0) return
  if (toEdge < edgeBand && Object.keys(panes).length > 1)
    return { kind: 'edge', target: others[0]!, side: edge }

  const inArea = within(area, point)
  for (const target of others) {
    const [side, distance] = nearestSide({ x: 0, y: 0, width: 1, height: 1 }, within(panes[target]!, inArea))
    if (distance >= 0)
      return distance < sideShare ? { kind: 'beside', target, side } : { kind: 'swap', target }
  }
}

/** The point's place in the rectangle, as shares of its width and height. */
const within = (rect: Rect, { x, y }: Point) => ({
  x: (x - rect.x) / rect.width,
  y: (y - rect.y) / rect.height,
})

/** The distance is negative outside of the rectangle. */
function nearestSide(rect: Rect, { x, y }: Point): [DropSide, number] {
  const sides: [DropSide, number][] = [
    ['left', x - rect.x],
    ['right', rect.x + rect.width - x],
    ['top', y - rect.y],
    ['bottom', rect.y + rect.height - y],
  ]
  return sides.reduce((nearest, side) => (side[1] < nearest[1] ? side : nearest))
}
