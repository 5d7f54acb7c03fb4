// The list of a page as a person reads it.
import { isDeepStrictEqual } from 'node:util'

import { until } from './driver.mjs'
import { focusIsOn, press, write } from './person.mjs'

/** The names in its rows; a star marks the selected ones. */
export const rowsOf = window =>
  window.run(() =>
    [...document.querySelectorAll('main [role=option]')].map(
      row => row.innerText.trim().split('\n')[0] + (row.ariaSelected === 'true' ? '*' : ''),
    ),
  )

export const rowsAre = (window, ...rows) =>
  until(
    () => rowsOf(window),
    now => isDeepStrictEqual(now, rows),
  )

/** For `pointer`. */
export const rowAt = place => `main [role=option][aria-posinset="${place}"]`

export const valueOf = async (window, name) =>
  window.ask('GET', `${await window.find('textbox', name)}/property/value`)

/** Types into the field of that name once it has the keyboard. */
export async function fill(window, name, text) {
  await focusIsOn(window, name)
  write(text)
}

/** The same, and Enter. */
export async function answer(window, name, text) {
  await fill(window, name, text)
  press('Return')
}

export const dialogIsGone = window => window.vanishes('.dialog')

export async function choose(window, field, option) {
  await window.click('combobox', field)
  await window.click('option', option)
}

/** Clicks the button on the line that begins so: on other lines it can have the same name. */
export const clickInRow = (window, line, button) =>
  until(() =>
    window.run(
      (line, button) => {
        const row = [...document.querySelectorAll('li')].find(({ ariaLabel, innerText }) =>
          (ariaLabel ?? innerText).startsWith(line),
        )
        const found = [...(row?.querySelectorAll('button') ?? [])].find(
          ({ innerText }) => innerText === button,
        )
        found?.click()
        return found !== undefined
      },
      line,
      button,
    ),
  )

/** Leaves only that host in the list, and selected. */
export async function searchHost(window, name) {
  await window.type('Search hosts', name)
  await rowsAre(window, `${name}*`)
}

export async function fromRowMenu(window, name, item) {
  await searchHost(window, name)
  await window.run(() =>
    document
      .querySelector('main [role=option]')
      .dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, clientX: 400, clientY: 200 })),
  )
  await until(() =>
    window.run(item => {
      const found = [...document.querySelectorAll('[role=menuitem]')].find(({ textContent }) =>
        textContent.startsWith(item),
      )
      found?.click()
      return found !== undefined
    }, item),
  )
}
