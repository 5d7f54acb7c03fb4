/** The members of `after` that differ from those of `before`. */
export function changedMembers<T extends object>(before: T, after: T): Partial<T> {
  const old = new Map(Object.entries(before))
  const differs = ([name, value]: [string, unknown]) =>
    JSON.stringify(value) !== JSON.stringify(old.get(name))
  return Object.fromEntries(Object.entries(after).filter(differs)) as Partial<T>
}
