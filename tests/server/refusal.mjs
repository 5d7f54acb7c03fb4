export class Refusal extends Error {
  constructor(status, code, error, more) {
    super(error)
    this.status = status
    this.body = { error, code, ...more }
  }
}

export function refuse(status, code, error, more) {
  throw new Refusal(status, code, error, more)
}

export const refused = error => refuse(422, 'REFUSED', error)
export const conflict = (error = 'This was changed by somebody else first.') => refuse(409, 'CONFLICT', error)
export const notFound = what => refuse(404, 'NOT_FOUND', `There is no such ${what}.`)

/** These members of a request, each of which must be a text. */
export function texts(body, ...names) {
  for (const name of names)
    if (typeof body?.[name] !== 'string') refuse(400, 'BAD_REQUEST', `${name} must be a text.`)
  return Object.fromEntries(names.map(name => [name, body[name]]))
}

const longestShownToOthers = 4096

/** Texts that reach others unasked, as with an invitation. */
export function shortTexts(body, ...names) {
  const given = texts(body, ...names)
  for (const name of names)
    if (given[name].length > longestShownToOthers) refuse(413, 'TOO_LARGE', `${name} is too long.`)
  return given
}
