// What the release service offers. Nothing of a manifest counts before the back end has verified it.
import { callCommand, environment } from '@/bridge'

import { isGivenUp, useUpdates } from './state'
import { compareVersions } from './versions'

interface Manifest {
  manifestVersion: number
  release: {
    id: string
    version: string
    channel: string
    rolloutPercent?: number
    mandatory?: boolean
    mandatoryBy?: number | null
    minimumVersion?: string | null
  }
  artifacts: { platform: string; arch: string; packageType: string; sha256: string }[]
  signature: string
  keyId: string
}

export interface Candidate {
  manifest: Manifest
  sha256: string
}

const timeout = 30_000
const longestAnswer = 16_000_000

function addressOf(name: string, query: Record<string, string>) {
  if (!environment) throw new Error('This build has no release service')
  return `${environment.releaseApiUrl.replace(/\/+$/, '')}/api/releases/${name}?${new URLSearchParams(query)}`
}

function audience() {
  const { activeChannel = 'stable', installRing = 'public' } = useUpdates.getState().record
  return { channel: activeChannel, ring: installRing }
}

/** The back end fills in the placeholders. */
export function endpointFor(targetVersion: string) {
  const { testerId } = useUpdates.getState().record
  return addressOf('check', {
    target: '{{target}}',
    arch: '{{arch}}',
    currentVersion: '{{current_version}}',
    ...audience(),
    targetVersion,
    ...(testerId && { internal: '1', installId: testerId }),
  })
}

/** The releases that this copy could move up to, the highest first. */
export async function fetchCandidates(): Promise<Candidate[]> {
  const { manifests } = JSON.parse(await fetchText(addressOf('manifests', audience())))
  if (!Array.isArray(manifests)) throw new Error('The release service sent no manifests')
  const { version, record } = useUpdates.getState()
  const rolledBack = record.installedHistory?.map(entry => entry.rolledBackFromVersion)
  return (manifests as Manifest[])
    .flatMap(manifest => {
      const release = manifest?.release
      if (typeof release?.version !== 'string' || !Array.isArray(manifest.artifacts)) return []
      const artifact = manifest.artifacts.find(
        each => each?.platform === 'linux' && each.arch === 'x64' && each.packageType === 'program',
      )
      const fits =
        compareVersions(release.version, version) > 0 &&
        ['stable', audience().channel].includes(release.channel) &&
        !rolledBack?.includes(release.version)
      return artifact && fits ? { manifest, sha256: artifact.sha256 } : []
    })
    .sort((a, b) => compareVersions(b.manifest.release.version, a.manifest.release.version))
}

/** Whether the automatic check offers this release: not one that was given up, and only within its rollout. */
export function comesByItself({ manifest: { release } }: Candidate) {
  const { record } = useUpdates.getState()
  return !isGivenUp(record, release.version) && (release.rolloutPercent ?? 100) > (record.rolloutNumber ?? 0)
}

export function isSigned({ manifest: { manifestVersion, release, artifacts, signature, keyId } }: Candidate) {
  const message = JSON.stringify({ manifestVersion, release, artifacts })
  return callCommand('update_verify_manifest_signature', { message, signature, keyId }).catch(failure => {
    console.warn('[UpdateManager] Malformed manifest signature:', failure)
    return false
  })
}

async function fetchText(url: string) {
  const request = await callCommand('plugin:http|fetch', { method: 'GET', url, headers: [] })
  const cancel = () => void callCommand('plugin:http|fetch_cancel', { request }).catch(() => {})
  const timer = setTimeout(cancel, timeout)
  try {
    const { status } = await callCommand('plugin:http|fetch_send', { request })
    if (status !== 200) {
      cancel()
      throw new Error(`The release service answered with status ${status}`)
    }
    let bytes = ''
    for (let piece; (piece = await callCommand('plugin:http|fetch_read_body', { request })) !== null;) {
      bytes += atob(piece)
      if (bytes.length <= longestAnswer) continue
      cancel()
      throw new Error('The release service sends too much')
    }
    return new TextDecoder().decode(Uint8Array.from(bytes, byte => byte.charCodeAt(0)))
  } finally {
    clearTimeout(timer)
  }
}
