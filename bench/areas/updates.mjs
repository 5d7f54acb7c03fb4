import { execFile } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { promisify } from 'node:util'

import { timeInTurns } from '../compare.mjs'
import { until } from '../page.mjs'

const { readJson, startReleaseService } = await import('../../tests/window/release-service.mjs')

const service = await startReleaseService()
service.publish('1.4.2')
const [{ signature, keyId, ...signed }] = readJson(`${service.site}/api/releases/manifests`).manifests
const [announced] = readJson(`${service.site}/api/releases/check`).releases
writeFileSync(`${service.folder}/fetched.minisig`, announced.signature, 'base64')

const window = await service.openWindow()
// The page prunes the downloads when it starts.
await until(
  () => window.call('plugin:store|get', { store: 'update-state.local.json', key: 'updateState' }),
  record => record?.currentVersion,
)
await window.call('update_verify_manifest_signature', { message: JSON.stringify(signed), signature, keyId })
const payload = {
  endpoint: `${service.origin}/api/releases/check?targetVersion=1.4.2`,
  expectedVersion: '1.4.2',
  releaseId: '1.4.2',
  expectedSha256: signed.artifacts[0].sha256,
}
const byHand = `curl -sSf --cacert tls.pem -o fetched ${service.origin}/files/velith-1.4.2-linux-x64 &&
  sha256sum fetched && minisign -V -p updater.pub -m fetched`

const download = () =>
  window.run(async payload => {
    const start = performance.now()
    await velith.call('update_download_artifact', { payload })
    return performance.now() - start
  }, payload)
async function downloadByHand() {
  const start = performance.now()
  await promisify(execFile)('sh', ['-c', byHand], { cwd: service.folder })
  return performance.now() - start
}
await timeInTurns('an update, not curl, sha256sum and minisign', 1.5, download, downloadByHand)
await window.close()
service.stop()
