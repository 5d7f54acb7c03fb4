declare global {
  interface Window {
    readonly __VELITH_ENVIRONMENT__?: unknown
  }
}

/** Which service this build belongs to. */
export interface Environment {
  environment: 'prod' | 'staging'
  apiUrl: string
  releaseApiUrl: string
  buildChannel: 'stable' | 'beta' | 'test' | null
  deeplinkScheme: string
}

const isSecureUrl = (value: unknown) => typeof value === 'string' && URL.parse(value)?.protocol === 'https:'

const checks: { [K in keyof Environment]: (value: unknown) => boolean } = {
  environment: value => value === 'prod' || value === 'staging',
  apiUrl: isSecureUrl,
  releaseApiUrl: isSecureUrl,
  buildChannel: value => [null, 'stable', 'beta', 'test'].includes(value as null),
  deeplinkScheme: value => typeof value === 'string' && value !== '',
}

/** The record as a whole, or nothing when any part of it is wrong. */
export function parseEnvironmentRecord(record: unknown): Environment | null {
  if (typeof record !== 'object' || record === null) return null
  const isValid = Object.entries(checks).every(([key, check]) => check((record as never)[key]))
  return isValid ? (record as Environment) : null
}

/** Nothing in a page that runs outside of velith. */
export const environment = parseEnvironmentRecord(window.__VELITH_ENVIRONMENT__)
