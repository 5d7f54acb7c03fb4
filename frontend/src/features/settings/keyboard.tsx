import { RotateCcw } from 'lucide-react'
import { useState, type KeyboardEvent } from 'react'

import { Button, IconButton } from '@/ui/button'
import { ErrorLine } from '@/ui/error-line'
import { Keys } from '@/ui/keys'

import { Group } from './section'
import { actionOf, changeShortcut, useKeys, useShortcutStore } from './shortcut-store'
import { familyOf, isFamily, keysOf, refusalOf, shortcutGroups, shortcuts, type Action } from './shortcuts'

export function Keyboard() {
  return (
    <>
      <p className="text-muted-foreground">
        Press a shortcut to change it. In a terminal, every other key goes to the shell.
      </p>
      {Object.entries(shortcutGroups).map(([title, group]) => (
        <Group key={title} title={title}>
          <div className="flex flex-col">
            {(Object.keys(group) as Action[]).map(action => (
              <ShortcutRow key={action} action={action} />
            ))}
          </div>
        </Group>
      ))}
    </>
  )
}

function ShortcutRow({ action }: { action: Action }) {
  const keys = useKeys(action)
  const isChanged = useShortcutStore(({ changed }) => action in changed)
  const [isListening, setListening] = useState(false)
  const [error, setError] = useState('')
  const { label, keys: first } = shortcuts[action]

  const stop = () => {
    setListening(false)
    setError('')
  }
  const refusalOfNew = (keys: string) => {
    if (isFamily(first) && !isFamily(keys))
      return `Press it with ${first.endsWith('9') ? 'a digit' : 'an arrow key'}.`
    const other = actionOf(keys)
    return other && other !== action ? `That is "${shortcuts[other].label}" already.` : refusalOf(keys)
  }
  const change = (keys: string) => {
    const refusal = refusalOfNew(keys)
    if (refusal) return setError(refusal)
    void changeShortcut(action, keys)
    stop()
  }
  const take = (event: KeyboardEvent) => {
    if (!isListening || (event.key === 'Tab' && !event.ctrlKey)) return
    event.preventDefault()
    event.stopPropagation()
    if (event.key === 'Escape') return stop()
    const pressed = keysOf(event.nativeEvent)
    if (pressed) change(isFamily(first) ? familyOf(pressed) : pressed)
  }

  return (
    <div className="flex min-h-10 items-center gap-2 border-b border-border py-1">
      <span className="grow">{label}</span>
      <ErrorLine>{error}</ErrorLine>
      {isChanged && (
        <IconButton label="Back to the first keys" icon={RotateCcw} onClick={() => change(first)} />
      )}
      <Button
        aria-label={`${label}: ${keys}`}
        data-takes-escape={isListening || undefined}
        onClick={() => setListening(true)}
        onKeyDown={take}
        onBlur={stop}
      >
        {isListening ? 'Press the keys' : <Keys text={keys} />}
      </Button>
    </div>
  )
}
