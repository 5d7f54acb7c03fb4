export interface Address {
  host: string
  port?: number
  username?: string
}

/** Takes apart what people paste: user@host:port, [::1]:2222, ssh://user@host. */
export function parseAddress(text: string): Address {
  let rest = text
    .trim()
    .replace(/^ssh:\/\//i, '')
    .replace(/\/.*$/, '')
  const address: Address = { host: rest }
  const at = rest.lastIndexOf('@')
  if (at > 0) {
    address.username = decodeURIComponentOr(rest.slice(0, at))
    rest = rest.slice(at + 1)
  }
  const bracketed = /^\[([^\]]+)\](?::(\d+))?$/.exec(rest)
  const named = /^([^:]+):(\d+)$/.exec(rest)
  const found = bracketed ?? named
  address.host = found?.[1] ?? rest
  if (found?.[2]) address.port = Number(found[2])
  return address
}

function decodeURIComponentOr(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

export const portFault = (text: string) =>
  /^\d{1,5}$/.test(text) && Number(text) >= 1 && Number(text) <= 65535
    ? ''
    : 'A port is a whole number from 1 to 65535.'

export function addressFault(text: string): string {
  if (text.trim() === '') return 'An address is needed.'
  return /\s/.test(text.trim()) ? 'An address has no blanks.' : ''
}

/**
 * Whether the back end takes this as the target of a forward. One that it doesn't take would keep all forwards of the
 * host from starting.
 */
export const isForwardTarget = (host: string) => /^[\w.:-]{1,253}$/.test(host)

/** root@10.0.0.5, with the port only when it isn't the usual one. */
export function addressText({
  host,
  port,
  username,
}: {
  host: string
  port: number
  username: string
}): string {
  const name = host.includes(':') && port !== 22 ? `[${host}]` : host
  return `${username ? `${username}@` : ''}${name}${port === 22 ? '' : `:${port}`}`
}
