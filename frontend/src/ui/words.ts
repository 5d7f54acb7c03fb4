export const counted = (count: number, one: string, many = `${one}s`) =>
  `${count} ${count === 1 ? one : many}`

const together = new Intl.ListFormat('en-GB')

/** "a, b and c"; of many the first few. */
export function listed(names: readonly string[], most = 6): string {
  if (names.length <= most) return together.format(names)
  return together.format([...names.slice(0, most - 1), `${names.length - most + 1} more`])
}

export const byName = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' }).compare
