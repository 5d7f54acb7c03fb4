import { press } from '../../../tests/window/person.mjs'
import { inWindow, large, small, take } from '../camera.mjs'

await inWindow(async window => {
  await window.openVault()
  press('ctrl+comma')
  await window.find('tab', 'Appearance')
  const sections = await window.run(() =>
    [...document.querySelectorAll('[role=dialog] [role=tab]')].map(tab => tab.textContent),
  )
  for (const section of sections) {
    const name = section.toLowerCase().replaceAll(' ', '-')
    await window.click('tab', section)
    await take(window, name)
    if (!['Terminal', 'Keyboard'].includes(section)) continue
    await window.run(() => document.querySelector('[role=tabpanel] > div').scrollTo(0, 9999))
    await take(window, `${name}-end`, { themes: ['dark'], sizes: [large, small] })
  }
})
