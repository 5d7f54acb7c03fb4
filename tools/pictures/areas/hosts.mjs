import { choose } from '../../../tests/window/lists.mjs'
import { press } from '../../../tests/window/person.mjs'
import { inWindow, large, small, take } from '../camera.mjs'
import { fillVault } from '../sample-vault.mjs'

await inWindow(async window => {
  await window.openVault()
  await window.sees('No hosts yet')
  await take(window, 'empty')

  await window.click('button', 'New host')
  await window.type('Address', 'web1.example.com')
  await choose(window, 'Sign in with', 'SSH key')
  await take(window, 'dialog-without-keys', { themes: ['dark'] })
  await window.click('button', 'New key')
  await window.find('button', 'Generate key')
  await take(window, 'new-key-over-dialog', { themes: ['dark'] })
  await window.click('button', 'Generate key')
  await window.find('combobox', 'SSH key')
  await take(window, 'dialog-with-key', { themes: ['dark', 'light'] })
  await window.click('button', 'Cancel')

  await fillVault(window)
  await take(window, 'full', { sizes: [large, small] })

  await window.type('Search hosts', 'web eu')
  await window.sees('web12')
  await take(window, 'search')

  await window.click('button', 'New host')
  await window.type('Address', 'web 13')
  await window.type('Port', '70000')
  await window.type('User', 'root')
  await window.sees('An address has no blanks.')
  await take(window, 'dialog-with-error', { sizes: [large, small] })
  await window.click('button', 'Cancel')

  await window.type('Search hosts', 'db1')
  press('Down', 'Menu')
  await window.find('menuitem', 'Duplicate')
  await take(window, 'menu')

  press('Escape', 'F2')
  await window.click('button', 'Add a port forward')
  await window.type('Local port', '5432')
  await window.type('Target port', '5432')
  await window.type('Add a jump host', 'work')
  await take(window, 'dialog-with-more')
  await window.type('Add a jump host', '')
  await window.type('Notes', 'Restarts on Sundays.')
  press('Tab')
  await take(window, 'dialog-with-forward')
  await window.click('button', 'Cancel')

  await window.type('Search hosts', 'gate')
  press('Escape', 'Escape', 'End', 'Up', 'Up', 'Up', 'Up', 'shift+Up', 'Delete')
  await window.sees('Delete 2 hosts?')
  await take(window, 'delete')
})

await inWindow(
  async window => {
    await window.sees('Production')
    await take(window, 'full', { themes: ['dark'] })
  },
  { scale: 2 },
)
