import { create } from 'zustand'

import { shell } from './shell'

export type Platform = 'macos' | 'windows' | 'linux' | 'unknown'

const named: [Platform, string[]][] = [
  ['macos', ['macos', 'darwin', 'mac']],
  ['windows', ['windows', 'win32', 'win']],
  ['linux', ['linux']],
]

/** The parts of the browser's own texts that tell a platform. */
const hinted: [Platform, RegExp][] = [
  ['macos', /mac|darwin|iphone|ipad|ipod/],
  ['windows', /win/],
  ['linux', /linux|x11|wayland/],
]

const infoOf = (platform: Platform, initialized: boolean) => ({
  platform,
  initialized,
  isMacOS: platform === 'macos',
  isWindows: platform === 'windows',
  isLinux: platform === 'linux',
})

export const usePlatform = create(() => infoOf('unknown', false))

/** Finds out once what the window runs on. */
export function detectPlatform() {
  if (usePlatform.getState().initialized) return
  let platform: Platform
  try {
    const name = shell().platform
    platform = named.find(([, names]) => names.includes(name))?.[0] ?? 'unknown'
    console.info('[Platform] Detected:', platform)
  } catch (failure) {
    console.warn('[Platform] Detection failed:', failure)
    platform = guessPlatform()
  }
  usePlatform.setState(infoOf(platform, true))
}

export function guessPlatform(): Platform {
  const { platform, userAgent } = navigator
  const texts = `${platform} ${userAgent}`.toLowerCase()
  return hinted.find(([, hint]) => hint.test(texts))?.[0] ?? 'unknown'
}
