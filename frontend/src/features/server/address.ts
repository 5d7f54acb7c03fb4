// Which server the settings name: the cloud of this build, or one of the person's own.
import { environment } from '@/bridge'

import { changeSetting, useSettingsStore } from '../settings/settings-store'
import type { Settings } from '../settings/settings'

export interface Server {
  mode: Settings['serverMode']
  /** Its origin. */
  url: string
}

const hasCloud = () => environment !== null && !new URL(environment.apiUrl).hostname.endsWith('.invalid')

export const cloud = (): Server | undefined =>
  hasCloud() ? { mode: 'cloud', url: new URL(environment!.apiUrl).origin } : undefined

function serverOf(mode: Server['mode'], selfHostedUrl: string): Server | undefined {
  if (mode !== 'standalone' || !selfHostedUrl) return cloud()
  return { mode, url: URL.parse(selfHostedUrl)?.origin ?? selfHostedUrl }
}

/** Undefined in a build without a cloud, until somebody chooses a server. */
export function currentServer(): Server | undefined {
  const { serverMode, selfHostedUrl } = useSettingsStore.getState()
  return serverOf(serverMode, selfHostedUrl)
}

export const useCurrentServer = () =>
  serverOf(
    useSettingsStore(({ serverMode }) => serverMode),
    useSettingsStore(({ selfHostedUrl }) => selfHostedUrl),
  )

export const getDataUrl = () => currentServer()?.url ?? ''

export const serverName = ({ mode, url }: Server) =>
  mode === 'cloud' ? 'velith Cloud' : url.replace(/^https?:\/\//, '')

/** The back end reads the settings too: before a vault is open, they tell it where requests may go. */
export async function chooseServer({ mode, url }: Server): Promise<void> {
  if (mode === 'standalone') await changeSetting('selfHostedUrl', url)
  await changeSetting('serverMode', mode)
}

/** The server at an address as somebody typed it, or what is wrong with that. */
export function readAddress(text: string): { server?: Server; fault: string } {
  const typed = text.trim()
  const url = URL.parse(typed.includes('://') ? typed : `https://${typed}`)
  if (!url) return { fault: 'Give an address such as sync.example.com.' }
  const isHere = ['localhost', '127.0.0.1'].includes(url.hostname)
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && isHere))
    return { fault: 'Use https://, or http:// only on this computer.' }
  if (url.href !== `${url.origin}/`) return { fault: 'Give the address without a path.' }
  return { server: { mode: 'standalone', url: url.origin }, fault: '' }
}
