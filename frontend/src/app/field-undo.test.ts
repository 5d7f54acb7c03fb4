import { expect, test } from 'vitest'

import { undoInFields } from './field-undo'

undoInFields()

function put(html: string) {
  document.body.innerHTML = html
  return [...document.querySelectorAll<HTMLInputElement>('input, textarea')] as [
    HTMLInputElement,
    HTMLInputElement,
  ]
}

/** As the web view does at a key, a paste or a composed character. */
function change(field: HTMLInputElement, text: string, inputType = 'insertText') {
  const tell = (type: string) =>
    field.dispatchEvent(new InputEvent(type, { inputType, data: text, bubbles: true }))
  tell('beforeinput')
  if (inputType === 'deleteContentBackward')
    field.setRangeText('', field.selectionStart! - 1, field.selectionEnd!, 'end')
  else field.setRangeText(text, field.selectionStart!, field.selectionEnd!, 'end')
  tell('input')
}

const type = (field: HTMLInputElement, text: string) => [...text].forEach(letter => change(field, letter))

const press = (field: HTMLInputElement, key: string, shiftKey = false) =>
  field.dispatchEvent(
    new KeyboardEvent('keydown', { key, code: 'KeyZ', ctrlKey: true, shiftKey, bubbles: true }),
  )

test('words, pastes and deletions are taken back one by one, and come again until something else is typed', () => {
  const [field] = put('<textarea>old</textarea>')
  field.select()
  type(field, 'ask Anna')
  change(field, ' or Bo', 'insertFromPaste')
  for (let i = 0; i < 3; ++i) change(field, '', 'deleteContentBackward')
  const texts = ['ask Anna or Bo', 'ask Anna', 'ask ', 'old']
  for (const text of texts) {
    press(field, 'я')
    expect(field.value).toBe(text)
  }
  expect([field.selectionStart, field.selectionEnd]).toEqual([0, 3])
  press(field, 'z')
  expect(field.value).toBe('old')
  press(field, 'Z', true)
  expect(field.value).toBe('ask ')
  type(field, 'me')
  press(field, 'Z', true)
  expect(field.value).toBe('ask me')
})

test('a field takes back only its own text, and not what the page has put there', () => {
  const [name, address] = put('<input><input>')
  type(name, 'web')
  type(address, 'root@web1')
  address.value = 'web1'
  press(address, 'z')
  expect([name.value, address.value]).toEqual(['web', ''])
  press(address, 'z')
  expect(name.value).toBe('web')
})

test('a secret comes back when the person has changed it, and never once the page has cleared it', () => {
  const [field] = put('<input data-secret>')
  type(field, 'first second')
  press(field, 'z')
  expect(field.value).toBe('first ')
  press(field, 'Z', true)
  expect(field.value).toBe('first second')
  field.value = ''
  press(field, 'z')
  expect(field.value).toBe('')
  type(field, 'third')
  for (let i = 0; i < 2; ++i) press(field, 'z')
  expect(field.value).toBe('')
})
