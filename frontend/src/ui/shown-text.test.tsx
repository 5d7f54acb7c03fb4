import { act, type ReactElement } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'

import { shownText } from './shown-text'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

const acute = '\u0301'
const family = '👩🏽\u200d👩🏽\u200d👧🏽\u200d👦🏽'

test.each([
  ['usual names', 'Żółć 日本 क्षेत्र', 'Żółć 日本 क्षेत्र'],
  ['joiners', `نمی\u200cخواهم ${family}`, `نمی\u200cخواهم ${family}`],
  ['a pile of marks', `a${acute.repeat(900)}b`, `a${acute.repeat(16)}b`],
  [
    'a pile with invisible characters in it',
    `a${`${acute}\u200c`.repeat(400)}b`,
    `a${`${acute}\u200c`.repeat(8)}b`,
  ],
  ['a pile that never ends', `a${acute.repeat(20_000)}b`, `a${acute.repeat(16)}…`],
  ['a turn that hides an ending', '\u202egnp.exe', '⇄gnp.exe'],
  ['isolated text', 'a\u2067b\u2069', 'a⇄b⇄'],
  ['the longest text', 'a'.repeat(1000), 'a'.repeat(1000)],
  ['a longer one', 'a'.repeat(1001), `${'a'.repeat(999)}…`],
  ['an end within a character', 'a'.repeat(990) + family.repeat(2), `${'a'.repeat(990)}…`],
])('%s', (_, text, shown) => {
  expect(shownText(text)).toBe(shown)
  expect(shownText(shown)).toBe(shown)
})

const Line = ({ children }: { children: string }) => <p>{children}</p>
const pile = `a${acute.repeat(20)}`
const few = `a${acute.repeat(16)}`
const turned = '\u202ea'
const long = 'a'.repeat(1001)

test.each<[string, ReactElement, string]>([
  ['a text', <p>{pile}</p>, `<p>${few}</p>`],
  ['texts among others', <p>{['"', pile, <b>{turned}</b>]}</p>, `<p>"${few}<b>⇄a</b></p>`],
  ['a text that a component draws', <Line>{pile}</Line>, `<p>${few}</p>`],
  ['a label', <p title={pile} aria-label={turned} />, `<p title="${few}" aria-label="⇄a"></p>`],
  ['what is shown whole', <pre>{long}</pre>, `<pre>${long}</pre>`],
])('the page draws %s so', (_, element, html) => {
  const place = document.createElement('div')
  const root = createRoot(place)
  act(() => root.render(element))
  expect(place.innerHTML).toBe(html)
  act(() => root.unmount())
})

test('a field keeps what turns its text, and its length', () => {
  const place = document.createElement('div')
  const root = createRoot(place)
  act(() => root.render(<input defaultValue={turned + pile + long} />))
  expect(place.querySelector('input')!.value).toBe(turned + few + long)
  act(() => root.unmount())
})
