// Semantic Versioning 2.0.0 (https://semver.org).
const number = '0|[1-9]\\d*'
const identifier = `(?:${number}|\\d*[A-Za-z-][\\dA-Za-z-]*)`
const form = new RegExp(
  `^(${number})\\.(${number})\\.(${number})(?:-(${identifier}(?:\\.${identifier})*))?(?:\\+[\\dA-Za-z-]+(?:\\.[\\dA-Za-z-]+)*)?$`,
)

export const isPreRelease = (version: string) => form.exec(version)?.[4] !== undefined

/** Below zero when the first comes before the second; NaN when one of them is no version. */
export function compareVersions(a: string, b: string): number {
  const [first, second] = [form.exec(a), form.exec(b)]
  if (!first || !second) return NaN
  const order = compareLists(first.slice(1, 4), second.slice(1, 4))
  if (order) return order
  if (!first[4] || !second[4]) return Number(!first[4]) - Number(!second[4])
  return compareLists(first[4].split('.'), second[4].split('.'))
}

function compareLists(first: string[], second: string[]): number {
  const at = first.findIndex((part, i) => part !== second[i])
  const [a, b] = [first[at], second[at]]
  if (a === undefined || b === undefined) return first.length - second.length
  const [isNumberA, isNumberB] = [/^\d+$/.test(a), /^\d+$/.test(b)]
  if (isNumberA !== isNumberB) return isNumberA ? -1 : 1
  return (isNumberA && a.length - b.length) || (a < b ? -1 : 1)
}
