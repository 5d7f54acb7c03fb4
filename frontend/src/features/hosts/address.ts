export interface Address {
  host: string
  port?: number
  username?: string
}

/** Takes apart what people paste: user@host:port, [::1]:2222, ssh://user@host, https://host/, ssh -p 2222 user@host. */
export const parseAddress = (text: string): Address =>
  parseCommand(text.trim()) ?? parseDestination(text.trim())

/** An option of ssh that has a value: the rest of its word, or else the next one. */
const optionWithValue = /^-[^-BbcDEeFIiJLlmOoPpQRSWw]*([BbcDEeFIiJLlmOoPpQRSWw])(.*)$/

/** Undefined if this is no command of ssh, or one without a destination. */
function parseCommand(command: string): Address | undefined {
  if (!/^ssh\s/i.test(command)) return
  const written = command.match(/("[^"]*"|'[^']*'|\\.|[^\s"'])+/g) ?? []
  const words = written.slice(1).map(word => word.replace(/["']/g, ''))
  let address: Partial<Address> = {}
  for (let word = words.shift(); word !== undefined; word = words.shift()) {
    const [, option, rest] = optionWithValue.exec(word) ?? []
    if (option) {
      const value = rest || (words.shift() ?? '')
      if (option === 'l') address.username ??= value
      if (option === 'p' && /^\d+$/.test(value)) address.port ??= Number(value)
    } else if (!word.startsWith('-')) {
      if (address.host) break // a command for the server follows
      address = { ...parseDestination(word), ...address } // of two users or ports ssh takes the first
    }
  }
  const { host } = address
  return host ? { ...address, host } : undefined
}

function parseDestination(text: string): Address {
  const isWeb = /^https?:\/\//i.test(text)
  let rest = text.replace(/^(ssh|sftp|https?):\/\//i, '').replace(/\/.*$/, '')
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
  return isWeb ? { host: address.host } : address // the port is that of the web server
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
