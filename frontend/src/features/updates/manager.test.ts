import { afterEach, expect, test, vi } from 'vitest'

import { fakeShell } from '@/bridge/fake-shell'

import { compareVersions } from './versions'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const manifest = (version: string, release = {}, signature = 'good') => ({
  manifestVersion: 1,
  release: { id: version, version, channel: 'stable', ...release },
  artifacts: [{ platform: 'linux', arch: 'x64', packageType: 'program', sha256: `sum ${version}` }],
  signature,
  keyId: 'k',
})

const downloaded = (more = {}) => ({
  targetVersion: '1.4.2',
  downloadedArtifactPath: '/1.4.2',
  downloadedArtifactSha256: 'sum 1.4.2',
  installScheduled: false,
  installMode: 'now',
  ...more,
})

/** A fresh page of version 1.4.1. */
async function startPage({ stored = {}, manifests = [] as unknown[], label = 'main', bundle = 'program' }) {
  vi.resetModules()
  vi.stubGlobal('__VELITH_ENVIRONMENT__', {
    environment: 'prod',
    apiUrl: 'https://r.example',
    releaseApiUrl: 'https://r.example/',
    buildChannel: null,
    deeplinkScheme: 'velith',
  })
  const world = {
    stored: stored as any,
    manifests,
    obstacle: undefined as string | undefined,
    install: () => {},
  }
  let body: string[] = []
  const answers: Record<string, (args: any) => unknown> = {
    'plugin:app|version': () => '1.4.1',
    'plugin:app|bundle_type': () => bundle,
    'plugin:store|get': () => world.stored,
    'plugin:store|set': ({ value }) => (world.stored = value),
    'plugin:http|fetch_send': () => {
      body = [btoa(JSON.stringify({ manifests: world.manifests }))]
      return { status: 200 }
    },
    'plugin:http|fetch_read_body': () => body.shift(),
    update_verify_manifest_signature: ({ signature }) => signature === 'good',
    update_download_artifact: ({ payload }) => ({
      path: `/${payload.releaseId}`,
      sha256: payload.expectedSha256,
    }),
    update_install_downloaded: () => world.install(),
  }
  const { calls } = fakeShell((command, args) => answers[command]?.(args) ?? null, label)
  const start = await import('./start')
  await start.startUpdates(async () => world.obstacle)
  const count = (name: string) => calls.filter(({ command }) => command.endsWith(name)).length
  return { world, calls, count, ...start, ...(await import('./state')), ...(await import('./manager')) }
}

test('versions have their precedence', () => {
  const rising = ['0.6.0-2', '0.6.0-10', '0.6.0-beta', '0.6.0-beta.9', '0.6.0-beta.x', '0.6.0+7', '0.10.0']
  rising.forEach((a, i) =>
    rising.forEach((b, j) => expect(Math.sign(compareVersions(a, b)), `${a} ${b}`).toBe(Math.sign(i - j))),
  )
  for (const text of ['v1.2.3', '1.2', '01.2.3', '1.2.3-01']) expect(compareVersions(text, '1.0.0')).toBeNaN()
})

test('another window neither writes nor prunes', async () => {
  const { count } = await startPage({ label: 'detached-1', stored: { pendingUpdate: downloaded() } })
  expect([count('store|set'), count('prune_downloaded_artifacts')]).toEqual([0, 0])
})

test.each([
  ['a lower version', '1.4.0', 'program'],
  ['a copy that cannot replace itself', '1.4.2', 'system'],
])('the pending update goes for %s', async (_, targetVersion, bundle) => {
  const { world } = await startPage({ bundle, stored: { pendingUpdate: downloaded({ targetVersion }) } })
  expect(world.stored.pendingUpdate).toBeNull()
})

test('a copy that cannot update itself asks nobody', async () => {
  const page = await startPage({ bundle: 'system', manifests: [manifest('1.4.2')] })
  await page.runAutomaticUpdateCheck('app-start')
  expect(await page.updateNow('client-too-old')).toMatchObject({ outcome: 'failed' })
  expect(page.count('http|fetch')).toBe(0)
})

test('an update that has arrived opens the gate, is confirmed after a minute, and then an hour is silent', async () => {
  const pendingUpdate = downloaded({
    targetVersion: '1.4.1',
    installScheduled: true,
    installMode: 'deadline',
  })
  const page = await startPage({ stored: { pendingUpdate, unknown: [1] } })
  page.ensureMandatoryUpdateGateAllows('SSH session')
  vi.useFakeTimers({ now: new Date(2030, 0, 1, 12) })
  const pass = async (time: number) => {
    await vi.advanceTimersByTimeAsync(time)
    await vi.dynamicImportSettled()
    await page.inTurn(async () => {})
  }
  const stop = page.startUpdateWork({ followsNetwork: false })
  await pass(59_000)
  expect(page.world.stored.pendingUpdate).toMatchObject({ installMode: 'now', downloadedArtifactPath: null })
  expect(page.count('http|fetch')).toBe(0)
  await pass(1000)
  await pass(30_000)
  expect(page.world.stored).toMatchObject({
    unknown: [1],
    pendingUpdate: null,
    lastConfirmedGoodVersion: '1.4.1',
    installedHistory: [{ version: '1.4.1', confirmedAt: expect.any(Number) }],
    lastAutomaticCheckDay: '2030-01-01',
  })
  const before = page.calls.length
  await pass(3_600_000)
  expect(page.calls.length).toBe(before)
  stop()
})

test('the check takes the highest signed release that is meant for this copy', async () => {
  const page = await startPage({
    stored: {
      rolloutNumber: 40,
      installAttempts: { '1.5.0': 3 },
      installedHistory: [{ version: '1.4.1', rolledBackFromVersion: '1.9.0' }],
    },
    manifests: [
      null,
      manifest('1.4.0'),
      manifest('1.4.2', { minimumVersion: '1.0.0', rolloutPercent: 41 }),
      manifest('1.5.0'),
      manifest('1.6.0', { rolloutPercent: 40 }),
      manifest('1.7.0', { mandatory: true, minimumVersion: '1.7.0' }, 'forged'),
      manifest('1.8.0', { channel: 'beta' }),
      manifest('1.9.0'),
      { ...manifest('2.0.0'), artifacts: [{ platform: 'linux', arch: 'arm64', packageType: 'program' }] },
    ],
  })
  await page.runAutomaticUpdateCheck('app-start')
  await page.runAutomaticUpdateCheck('network-restored')
  expect(page.count('http|fetch')).toBe(1)
  expect(page.world.stored).toMatchObject({ pendingUpdate: downloaded(), lastKnownMinimumVersion: '1.0.0' })
  await page.checkForUpdates()
  expect(page.world.stored.pendingUpdate.targetVersion).toBe('1.6.0')
})

test('an answer without end is given up', async () => {
  const page = await startPage({ manifests: [manifest('1.4.2', { notes: 'x'.repeat(16_000_000) })] })
  await page.checkForUpdates()
  expect(page.useUpdates.getState().verdict).toBe('unreachable')
})

test('a mandatory update waits for a safe point, also between the install and the restart', async () => {
  const page = await startPage({ manifests: [manifest('1.4.2', { mandatory: true })] })
  const { world, count } = page
  world.obstacle = 'your files are saved'
  await page.runAutomaticUpdateCheck('app-start')
  expect(count('install_downloaded')).toBe(0)
  expect(() => page.ensureMandatoryUpdateGateAllows('SSH session')).toThrow('version 1.4.2 is ready')

  world.obstacle = undefined
  world.install = () => void (world.obstacle = `attempt ${world.stored.installAttempts['1.4.2']}`)
  await page.installPendingUpdateIfReady()
  expect([world.obstacle, count('restart')]).toEqual(['attempt 1', 0])
  world.obstacle = undefined
  await page.installPendingUpdateIfReady()
  expect([count('install_downloaded'), count('restart')]).toEqual([1, 1])
})

test.each([
  ['signature_invalid: no', [manifest('1.4.2')], 1, 0],
  ['Failed to check updater endpoint: down', [manifest('1.4.2')], 3, 0],
  ['checksum_mismatch: no', [manifest('1.4.2')], 3, 2],
  ['checksum_mismatch: and withdrawn', [], 1, 0],
])(
  'after "%s" the version is given up and the gate opens',
  async (failure, manifests, installs, downloads) => {
    const pendingUpdate = downloaded({ installScheduled: true, installMode: 'deadline' })
    const page = await startPage({ stored: { pendingUpdate }, manifests })
    page.world.install = () => Promise.reject(failure)
    for (let polls = 0; polls < 5; ++polls) await page.installPendingUpdateIfReady()
    expect(['install_downloaded', 'download_artifact', 'restart'].map(page.count)).toEqual([
      installs,
      downloads,
      0,
    ])
    expect(page.world.stored.pendingUpdate.installScheduled).toBe(false)
    page.ensureMandatoryUpdateGateAllows('SSH session')
  },
)

test.each([
  ['now', 5, true],
  ['deadline', 3, false],
])('without a network an update for "%s" is not lost', async (installMode, installs, isScheduled) => {
  const pendingUpdate = downloaded({ installScheduled: true, installMode })
  const page = await startPage({ stored: { pendingUpdate }, manifests: 'down' as never })
  page.world.install = () => Promise.reject('Failed to check updater endpoint: down')
  for (let polls = 0; polls < 5; ++polls) await page.installPendingUpdateIfReady()
  expect(page.count('install_downloaded')).toBe(installs)
  expect(page.world.stored.pendingUpdate.installScheduled).toBe(isScheduled)
  page.ensureMandatoryUpdateGateAllows('SSH session')

  page.world.manifests = [manifest('1.4.2', { mandatory: installMode === 'deadline' })]
  page.world.install = () => {}
  await (isScheduled ? page.installPendingUpdateIfReady() : page.runAutomaticUpdateCheck('new-day'))
  expect(page.count('restart')).toBe(1)
})

test('an update for which the service has no answer makes room for the next', async () => {
  const pendingUpdate = downloaded({ installScheduled: true })
  const page = await startPage({ stored: { pendingUpdate }, manifests: [manifest('1.4.2')] })
  page.world.install = () => Promise.reject('Failed to check updater endpoint: status 404')
  for (let polls = 0; polls < 5; ++polls) await page.installPendingUpdateIfReady()
  page.world.manifests.push(manifest('1.4.3'))
  await page.runAutomaticUpdateCheck('new-day')
  expect(page.world.stored.pendingUpdate.targetVersion).toBe('1.4.3')
})

test('the timer asks a service that is down again after an hour', async () => {
  vi.useFakeTimers({ now: new Date(2030, 0, 1, 12) })
  const page = await startPage({ manifests: 'down' as never })
  for (const [minutes, requests] of [
    [0, 1],
    [59, 1],
    [60, 2],
  ] as const) {
    vi.setSystemTime(new Date(2030, 0, 1, 12, minutes))
    await page.runAutomaticUpdateCheck('new-day')
    expect(page.count('http|fetch')).toBe(requests)
  }
})

test('"on quit" installs once, whatever is open, and restarts nothing', async () => {
  const page = await startPage({ stored: { pendingUpdate: downloaded() } })
  page.world.obstacle = 'your terminals are closed'
  await page.scheduleInstall('on_quit')
  expect(page.count('install_downloaded')).toBe(1)
  page.world.obstacle = undefined
  await page.installPendingUpdateIfReady()
  expect([page.count('install_downloaded'), page.count('restart')]).toEqual([1, 0])

  // The main window can be closed and opened again, each time with a new page.
  let { stored } = page.world
  for (let pages = 0; pages < 4; ++pages) {
    const next = await startPage({ stored })
    await next.installPendingUpdateIfReady()
    stored = next.world.stored
  }
  expect(stored.pendingUpdate.installScheduled).toBe(true)
})
