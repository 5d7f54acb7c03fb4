import { beforeEach, expect, test, vi } from 'vitest'

import { findEditTarget, registerEditTarget, type EditTarget } from './edit-target'

beforeEach(() => {
  // A field that refuses the element's own editing commands.
  document.execCommand = () => false
})

function put(html: string) {
  document.body.innerHTML = html
  return document.querySelector<HTMLInputElement>('[data-here]')!
}

test.each([
  ['<input data-here>', true],
  ['<input data-here type="email">', true],
  ['<textarea data-here></textarea>', true],
  ['<input data-here disabled>', false],
  ['<input data-here type="checkbox">', false],
  ['<p data-here>text</p>', false],
  ['<div class="xterm"><textarea data-here></textarea></div>', false],
  ['<div data-edit-menu="off"><input data-here></div>', false],
])('%s has the edit menu: %s', (html, has) => {
  expect(findEditTarget(put(html)) !== undefined).toBe(has)
})

test('a registered editor is found from within, also in an area that is switched off', () => {
  const inner = put('<div class="xterm"><div id="editor"><p data-here>text</p></div></div>')
  const editor = document.getElementById('editor')!
  const [first, second] = [{} as EditTarget, {} as EditTarget]
  const release = registerEditTarget(editor, first)
  registerEditTarget(editor, second)
  release()
  expect(findEditTarget(inner)).toBe(second)
})

test('the selection of a field is replaced, and the page hears of it', () => {
  const field = put('<input data-here value="root@web1">')
  field.setSelectionRange(0, 4)
  const target = findEditTarget(field)!
  expect([target.hasSelection(), target.selectedText(), target.isConcealed()]).toEqual([true, 'root', false])
  const heard = vi.fn()
  document.addEventListener('input', heard, { once: true })
  target.replaceSelection('admin')
  expect([field.value, field.selectionStart, field.selectionEnd]).toEqual(['admin@web1', 5, 5])
  expect(heard).toHaveBeenCalledOnce()
})

test('a password is never given away, and an e-mail field copies by itself', () => {
  const password = put('<input data-here type="password" value="secret">')
  password.select()
  expect(findEditTarget(password)!.isConcealed()).toBe(true)

  const email = findEditTarget(put('<input data-here type="email" value="a@b">'))!
  expect([email.hasSelection(), email.selectedText()]).toEqual([true, undefined])
})
