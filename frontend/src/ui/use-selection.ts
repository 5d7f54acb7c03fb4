import { useMemo, useState } from 'react'

export interface Selection<T> {
  /** What the keys act on. A list that has items always has one. */
  active: T | undefined
  ids: ReadonlySet<string>
  /** The selected items, in the order of the list. */
  chosen: T[]
  /** Selects the items with these ids. Without an `active` one it selects the first item. */
  select: (active: string | null, ids?: ReadonlySet<string>) => void
}

/** What is selected in a list. When that is deleted or moved away, its neighbour is. */
export function useSelection<T extends { id: string }>(items: readonly T[]): Selection<T> {
  const [{ wanted, ids }, setState] = useState({
    wanted: [] as string[],
    ids: new Set() as ReadonlySet<string>,
  })

  const select: Selection<T>['select'] = (active, ids = new Set(active ? [active] : [])) => {
    if (!active) return setState({ wanted: [], ids })
    const at = items.findIndex(({ id }) => id === active)
    const stays = ({ id }: T) => !ids.has(id)
    const neighbours = at < 0 ? [] : [items.slice(at).find(stays), items.slice(0, at).findLast(stays)]
    setState({ wanted: [active, ...neighbours.flatMap(item => item?.id ?? [])], ids })
  }

  const selected = useMemo(() => {
    const active = wanted.map(id => items.find(item => item.id === id)).find(Boolean) ?? items[0]
    const marked = active?.id === wanted[0] ? items.filter(({ id }) => ids.has(id)) : []
    const chosen = marked.length === 0 && active ? [active] : marked
    return { active, chosen, ids: new Set(chosen.map(({ id }) => id)) }
  }, [items, wanted, ids])

  return { ...selected, select }
}
