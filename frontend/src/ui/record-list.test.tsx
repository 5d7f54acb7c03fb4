import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'

import { RecordList } from './record-list'
import { useSelection } from './use-selection'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(400)

const items = ['office', 'shop'].map(id => ({ id }))
const remove = vi.fn()
let select: (id: string | null) => void

function Page() {
  const { active, ids, chosen, ...selection } = useSelection(items)
  select = selection.select
  return (
    <RecordList
      label="Hosts"
      items={items}
      keyOf={({ id }) => id}
      render={({ id }) => id}
      active={active!.id}
      selected={ids}
      onSelect={selection.select}
      onOpen={() => {}}
      menuOf={item => [{ label: 'Delete', onSelect: () => remove(item, chosen) }]}
    />
  )
}

test('a menu acts on the row for which it was opened, whatever is selected meanwhile', async () => {
  await act(async () => createRoot(document.body.appendChild(document.createElement('div'))).render(<Page />))
  const shop = document.querySelectorAll('[role=option]')[1]!
  const send = (element: Element, type: string) =>
    act(async () => void element.dispatchEvent(new MouseEvent(type, { bubbles: true })))
  await send(shop, 'mousedown')
  act(() => select(null)) // as a page does that only now hears of its visit
  await send(shop, 'contextmenu')
  act(() => select(null))
  await send(document.querySelector('[role=menuitem]')!, 'click')
  expect(remove.mock.calls).toEqual([[items[1], [items[1]]]])
})
