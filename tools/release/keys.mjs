// The publisher's keys. As a program, `keys.mjs KEYS` prints their public halves as settings of the build.
import { createPrivateKey, createPublicKey } from 'node:crypto'
import { readFileSync, realpathSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

export const keyId = 'release-manifest-v1'

export function readKeys(given) {
  const folder = realpathSync(given)
  const checkout = realpathSync(fileURLToPath(new URL('../..', import.meta.url)))
  if (`${folder}/`.startsWith(`${checkout}/`))
    throw Error('the keys lie inside the checkout, from where they could be committed')
  const manifestKey = createPrivateKey(readFileSync(`${folder}/manifest.pem`))
  if (manifestKey.asymmetricKeyType !== 'ed25519') throw Error('manifest.pem is no Ed25519 key')
  const point = Buffer.from(createPublicKey(manifestKey).export({ format: 'jwk' }).x, 'base64url')
  return {
    folder,
    manifestKey,
    updaterSetting: readFileSync(`${folder}/updater.pub`, 'base64'),
    manifestSetting: `${keyId}:${point.toString('base64')}`,
  }
}

/** Runs the work with the command line's arguments if that module is the program. */
export function asProgram(module, work) {
  if (!process.argv[1] || realpathSync(process.argv[1]) !== fileURLToPath(module)) return
  try {
    work(...process.argv.slice(2))
  } catch (failure) {
    console.error(`dev: ${failure.message}`)
    process.exit(1)
  }
}

asProgram(import.meta.url, folder => {
  const { updaterSetting, manifestSetting } = readKeys(folder)
  console.log(`-DVELITH_UPDATER_KEY=${updaterSetting} -DVELITH_MANIFEST_KEYS=${manifestSetting}`)
})
