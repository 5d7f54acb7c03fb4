// Paths on both sides: absolute, with "/" between the names. Blanks at either end belong to the name.

/** No pattern does this: in a path with many slashes, which a server can make up, it would look for an end at each. */
function withoutEndSlashes(path: string): string {
  let end = path.length
  while (path[end - 1] === '/') --end
  return path.slice(0, end)
}

export const joinPath = (folder: string, name: string) => `${withoutEndSlashes(folder)}/${name}`

/** The last name; "/" for the root. */
export const nameOf = (path: string) => withoutEndSlashes(path).split('/').at(-1) || '/'

/** The root is its own parent. */
export function parentOf(path: string): string {
  const whole = withoutEndSlashes(path)
  return withoutEndSlashes(whole.slice(0, whole.lastIndexOf('/') + 1)) || '/'
}

/** Whether the path is that folder or anything below it. */
export const liesIn = (path: string, folder: string) => joinPath(path, '').startsWith(joinPath(folder, ''))

/** "site" and ".tar.gz", "notes" and ".txt"; ".bashrc" has no ending. */
export function splitEnding(name: string): [stem: string, ending: string] {
  const match = /^(.+?)((?:\.tar)?\.[^.]+)$/s.exec(name)
  return match ? [match[1]!, match[2]!] : [name, '']
}

/** What was typed into a path field: "~" is the home, and a relative path starts at the folder that shows. */
export function typedPath(text: string, folder: string, home: string): string {
  if (text === '~' || text.startsWith('~/')) return joinPath(home, text.slice(2))
  return text.startsWith('/') ? text : joinPath(folder, text)
}

/** Why an entry can't have this name. Servers would only answer "Failure". */
export function nameRefusal(name: string, isTaken: (name: string) => boolean): string | undefined {
  if (name.trim() === '') return 'Enter a name.'
  if (name.includes('/')) return `A name can't contain "/".`
  if (name === '.' || name === '..') return `"${name}" can't be a name.`
  if (isTaken(name)) return `"${name}" exists already.`
  return undefined
}

/**
 * Another account can put a line end into a name. In a terminal the rest of the name would run as a command, so such a
 * path is copied as shells read it from one line.
 */
export const inOneLine = (path: string) =>
  /[\0-\x1f\x7f]/.test(path)
    ? `$'${path.replace(/[\\'\0-\x1f\x7f]/g, sign => `\\x${sign.charCodeAt(0).toString(16).padStart(2, '0')}`)}'`
    : path
