// What other people, programs and servers wrote is checked where it enters the page.

/** Takes only an object's own members: an id that somebody else chose may be "constructor". */
export const memberOf = <T>(
  members: Readonly<Record<string, T>> | undefined,
  id: string | undefined,
): T | undefined => (members && id !== undefined && Object.hasOwn(members, id) ? members[id] : undefined)

/** What a value means, or nothing for one that can't be understood: it counts as absent. */
export type Reader<T> = (value: unknown) => T | undefined

export const text: Reader<string> = value => (typeof value === 'string' ? value : undefined)

export const flag: Reader<boolean> = value => (typeof value === 'boolean' ? value : undefined)

export const wordOf =
  <Word extends string>(words: readonly Word[]): Reader<Word> =>
  value =>
    words.find(word => word === value)

export const whole =
  (least: number, most: number): Reader<number> =>
  value =>
    Number.isInteger(value) && (value as number) >= least && (value as number) <= most
      ? (value as number)
      : undefined

/**
 * The whole numbers that JavaScript keeps exactly. It would round larger ones, and the back end may then refuse them.
 */
export const exact = whole(Number.MIN_SAFE_INTEGER, Number.MAX_SAFE_INTEGER)

export const port = whole(1, 65_535)

/** In milliseconds since 1970: the times that a `Date` can hold. */
export const time = whole(-8.64e15, 8.64e15)

/** Leaves out the items that can't be understood. */
export const listOf =
  <T>(read: Reader<T>): Reader<T[]> =>
  value =>
    Array.isArray(value) ? value.map(read).filter(item => item !== undefined) : undefined

type Readers<T> = { [Name in keyof T]: Reader<T[Name]> }

/** An object with all members of `needed`, and perhaps some of `others`. Members that neither list names come along. */
export const record =
  <Needed extends object, Others extends object = object>(
    needed: Readers<Needed>,
    others = {} as Readers<Others>,
  ): Reader<Needed & Partial<Others>> =>
  value => {
    if (typeof value !== 'object' || value === null) return undefined
    const read = (readers: object) =>
      Object.entries(readers as Record<string, Reader<unknown>>).map(
        ([name, reader]) => [name, reader((value as Record<string, unknown>)[name])] as const,
      )
    const members = read(needed)
    if (members.some(([, member]) => member === undefined)) return undefined
    return { ...value, ...Object.fromEntries([...members, ...read(others)]) } as Needed & Partial<Others>
  }
