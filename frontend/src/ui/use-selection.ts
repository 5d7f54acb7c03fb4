import { useMemo, useState } from 'react'

export interface Selection<T> {
  /** What the keys act on. A list that has items always has one. */
  active: T | undefined
  keys: ReadonlySet<string>
  /** The selected items, in the order of the list. */
  chosen: T[]
  /** Selects the items of these keys. Without an `active` one it selects the first item. */
  select: (active: string | null, keys?: ReadonlySet<string>) => void
}

/** What is selected in a list. When that is deleted or moved away, its neighbour is. */
export function useSelection<T extends { key: string }>(items: readonly T[]): Selection<T> {
  const [{ wanted, keys }, setState] = useState({
    wanted: [] as string[],
    keys: new Set() as ReadonlySet<string>,
  })

  const select: Selection<T>['select'] = (active, keys = new Set(active ? [active] : [])) => {
    if (!active) return setState({ wanted: [], keys })
    const at = items.findIndex(({ key }) => key === active)
    const stays = ({ key }: T) => !keys.has(key)
    const neighbours = at < 0 ? [] : [items.slice(at).find(stays), items.slice(0, at).findLast(stays)]
    setState({ wanted: [active, ...neighbours.flatMap(item => item?.key ?? [])], keys })
  }

  const selected = useMemo(() => {
    const active = wanted.map(key => items.find(item => item.key === key)).find(Boolean) ?? items[0]
    const marked = active?.key === wanted[0] ? items.filter(({ key }) => keys.has(key)) : []
    const chosen = marked.length === 0 && active ? [active] : marked
    return { active, chosen, keys: new Set(chosen.map(({ key }) => key)) }
  }, [items, wanted, keys])

  return { ...selected, select }
}
