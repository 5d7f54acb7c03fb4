import assert from 'node:assert/strict'
import { test } from 'node:test'

import { openWindow } from './driver.mjs'

test('a window has the rights of its label', async () => {
  for (const [label, answers] of [
    [
      'detached-x',
      {
        km_logout: 'Command km_logout not allowed by ACL',
        'plugin:window|is_fullscreen': false,
      },
    ],
    [
      'other',
      {
        system_os_label: 'Command system_os_label not allowed by ACL',
        'plugin:window|is_fullscreen': 'Command plugin:window|is_fullscreen not allowed by ACL',
      },
    ],
  ]) {
    const window = await openWindow(`--label=${label}`)
    for (const [command, answer] of Object.entries(answers)) assert.equal(await window.call(command), answer)
    await window.close()
  }
})
