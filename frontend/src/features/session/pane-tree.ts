import type { DropSide, Orientation, PaneNode, PanePlacement, Tab } from './types'

function leavesOf(node: PaneNode): string[] {
  return node.kind === 'leaf' ? [node.tabId] : [...leavesOf(node.first), ...leavesOf(node.second)]
}

/** The tab's layout, or the tab as its only pane. */
export function rootOf(tab: Tab): PaneNode {
  return tab.panes?.root ?? { kind: 'leaf', tabId: tab.id }
}

export function paneTabIds(tab: Tab): string[] {
  return leavesOf(rootOf(tab))
}

/** The element `step` places after `current`. After the last one comes the first again. */
export function cycle<T>(list: T[], current: T, step: number): T | undefined {
  const index = list.indexOf(current)
  return index < 0 ? list[0] : list.at((index + step) % list.length)
}

/** What is dragged: a tab of a strip with all its panes, or one pane of the tree itself. */
export type Dragged = { tab: Tab } | { paneTabId: string }

export const idOf = (dragged: Dragged) => ('tab' in dragged ? dragged.tab.id : dragged.paneTabId)

export const titleOf = (tab: Tab) => tab.panes?.name ?? tab.title

/** The panes as the back end will arrange them after the drop. Undefined when what is dragged can't go there. */
export function previewPlacement(
  root: PaneNode,
  dragged: Dragged,
  placement: PanePlacement,
  splitId = 'placed',
): PaneNode | undefined {
  const { target } = placement
  if (!leavesOf(root).includes(target)) return
  if ('tab' in dragged) return put(root, rootOf(dragged.tab), placement, splitId)

  const pane: PaneNode = { kind: 'leaf', tabId: dragged.paneTabId }
  if (pane.tabId === target || !leavesOf(root).includes(pane.tabId)) return
  if (placement.kind === 'swap')
    return mapLeaves(root, leaf => {
      if (leaf.tabId === target) return pane
      return leaf.tabId === pane.tabId ? { kind: 'leaf', tabId: target } : leaf
    })
  const rest = without(root, pane.tabId)
  return rest && put(rest, pane, placement, splitId)
}

type PaneLeaf = Extract<PaneNode, { kind: 'leaf' }>

function mapLeaves(node: PaneNode, change: (leaf: PaneLeaf) => PaneNode): PaneNode {
  if (node.kind === 'leaf') return change(node)
  return { ...node, first: mapLeaves(node.first, change), second: mapLeaves(node.second, change) }
}

function without(node: PaneNode, tabId: string): PaneNode | undefined {
  if (node.kind === 'leaf') return node.tabId === tabId ? undefined : node
  const first = without(node.first, tabId)
  const second = without(node.second, tabId)
  return first && second ? { ...node, first, second } : (first ?? second)
}

function put(root: PaneNode, incoming: PaneNode, placement: PanePlacement, splitId: string): PaneNode {
  if (placement.kind === 'edge') {
    const share = 1 / (countAlong(root, orientationOf(placement.side)) + 1)
    return pair(root, incoming, placement.side, splitId, share)
  }
  return mapLeaves(root, leaf => {
    if (leaf.tabId !== placement.target) return leaf
    return placement.kind === 'swap' ? incoming : pair(leaf, incoming, placement.side, splitId, 0.5)
  })
}

function orientationOf(side: DropSide): Orientation {
  return side === 'left' || side === 'right' ? 'row' : 'column'
}

function countAlong(node: PaneNode, orientation: Orientation): number {
  if (node.kind === 'leaf' || node.orientation !== orientation) return 1
  return countAlong(node.first, orientation) + countAlong(node.second, orientation)
}

export function clampRatio(ratio: number): number {
  return Math.min(Math.max(0.05, ratio), 0.95)
}

function pair(
  existing: PaneNode,
  incoming: PaneNode,
  side: DropSide,
  splitId: string,
  share: number,
): PaneNode {
  const incomingFirst = side === 'left' || side === 'top'
  return {
    kind: 'split',
    id: splitId,
    orientation: orientationOf(side),
    ratio: clampRatio(incomingFirst ? share : 1 - share),
    first: incomingFirst ? incoming : existing,
    second: incomingFirst ? existing : incoming,
  }
}
