// What the panel of transfers shows, and the ways to fill it.
import { until } from './driver.mjs'
import { findHost, pointer, press } from './person.mjs'

/** Each row on one line: its name, its buttons and what it says. */
export const rowsOf = window =>
  window.run(() =>
    [...document.querySelectorAll('[aria-label=Transfers] [role=treeitem]')].map(row =>
      row.innerText.replace(/\s+/g, ' ').trim(),
    ),
  )

export const panelShows = (window, ...patterns) =>
  until(
    () => rowsOf(window),
    rows => rows.length === patterns.length && patterns.every((pattern, i) => pattern.test(rows[i])),
  )

/** Opens the host's files in a new tab, with each side in its folder; the keyboard stays with the server. */
export async function openFiles({ window, here, there }, host = 'lab') {
  await findHost(window, host)
  press('ctrl+Return')
  await there.isIn('/home/anna')
  await there.goTo(there.folder)
  press('Tab')
  await here.goTo(here.folder)
  press('Tab')
  await there.hasKeys()
}

/** Clicks on that row and presses the keys. */
export async function onRow(window, pane, name, keys) {
  await pointer.moveTo(window, pane.row(name), [0.15, 0.5])
  pointer.click()
  await pane.hasSelected([name])
  await pane.hasKeys()
  press(keys)
}

export const transfer = (window, pane, name) => onRow(window, pane, name, 'ctrl+Return')
