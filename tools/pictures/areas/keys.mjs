import { press } from '../../../tests/window/person.mjs'
import { inWindow, large, small, take } from '../camera.mjs'
import { fillVault } from '../sample-vault.mjs'

await inWindow(async window => {
  await window.openVault()
  await window.click('link', 'Vault')
  await window.sees('No keys yet')
  await take(window, 'empty')

  await window.click('link', 'Hosts')
  await fillVault(window)
  await window.click('link', 'Vault')
  await window.sees('Old servers')
  await take(window, 'keys', { sizes: [large, small] })

  press('Return')
  await window.sees('Used by')
  await take(window, 'key-details', { sizes: [large, small] })
  await window.click('button', 'Cancel')

  await window.click('button', 'New key')
  await take(window, 'generate')
  await window.click('radio', 'Add a key you have')
  await take(window, 'add-existing')
  await window.click('button', 'Cancel')

  await window.click('tab', 'Identities')
  await window.sees('Deployment')
  await take(window, 'identities')
  await window.click('button', 'New identity')
  await take(window, 'new-identity')
})
