import { shownText, withoutPiles } from '../shown-text'

type Props = Record<string, unknown>

/** The elements whose text is shown whole, however long it is: they scroll. */
const holdsAll = new Set<unknown>(['pre', 'code'])

const isField = (type: unknown) => type === 'input' || type === 'textarea'

/** The props whose texts are cut not only in elements but also in components, whose `title` may be no text. */
const labels = ['aria-label', 'aria-description']
const elementLabels = [...labels, 'title', 'placeholder']

/** The props of an element or a component, with all texts that people read bounded by `shownText`. */
export function boundProps<T>(type: unknown, props: T): T {
  const given = props as Props
  let bound = given
  const set = (name: string, value: unknown) => {
    if (value === given[name]) return
    if (bound === given) bound = { ...given }
    bound[name] = value
  }
  const most = holdsAll.has(type) ? Infinity : undefined
  set('children', boundNode(given.children, most))
  for (const name of typeof type === 'string' ? elementLabels : labels) set(name, boundNode(given[name]))
  if (isField(type))
    for (const name of ['value', 'defaultValue'])
      if (typeof given[name] === 'string') set(name, withoutPiles(given[name]))
  return bound as T
}

/** The same node with its texts bounded. What lies in elements was bounded when they were made. */
export function boundNode<T>(node: T, most?: number): T {
  if (typeof node === 'string') return shownText(node, most) as T
  if (!Array.isArray(node)) return node
  const bound = node.map(child => boundNode(child, most))
  return bound.some((child, i) => child !== node[i]) ? (bound as T) : node
}
