import { RotateCcw } from 'lucide-react'
import { useState, type KeyboardEvent } from 'react'

import { Button, IconButton } from '@/ui/button'
import { ErrorLine } from '@/ui/error-line'
import { Keys } from '@/ui/keys'

import { Group } from './section'
import { actionOf, changeShortcut, useKeys, useShortcutStore } from './shortcut-store'
import { familyOf, keysOf, refusalOf, shortcutGroups, shortcuts, type Action } from './shortcuts'

/** Only what exists has a shortcut to change. */
export function Keyboard() {
  const handlers = useShortcutStore(({ handlers }) => handlers)
  return (
    <>
      <p className="text-muted-foreground">
        Press a shortcut to change it. In a terminal, every other key goes to the shell.
      </p>
      {Object.entries(shortcutGroups).map(([title, group]) => {
        const actions = (Object.keys(group) as Action[]).filter(action => handlers[action])
        return (
          actions.length > 0 && (
            <Group key={title} title={title}>
              <div className="flex flex-col">
                {actions.map(action => (
                  <ShortcutRow key={action} action={action} />
                ))}
              </div>
            </Group>
          )
        )
      })}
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
  const take = (event: KeyboardEvent) => {
    if (!isListening || (event.key === 'Tab' && !event.ctrlKey)) return
    event.preventDefault()
    event.stopPropagation()
    if (event.key === 'Escape') return stop()
    const pressed = keysOf(event.nativeEvent)
    if (!pressed) return
    // Who can be pressed in nine ways stays so.
    const isFamily = familyOf(first) === first && /-9$|Arrows$/.test(first)
    const next = isFamily ? familyOf(pressed) : pressed
    const other = actionOf(next)
    const refusal =
      isFamily && next === pressed
        ? `Press it with ${first.endsWith('9') ? 'a digit' : 'an arrow key'}.`
        : other && other !== action
          ? `That is "${shortcuts[other].label}" already.`
          : refusalOf(next)
    if (refusal) return setError(refusal)
    void changeShortcut(action, next)
    stop()
  }

  return (
    <div className="flex min-h-10 items-center gap-2 border-b border-border py-1">
      <span className="grow">{label}</span>
      <ErrorLine>{error}</ErrorLine>
      {isChanged && (
        <IconButton label="Back to the first keys" icon={RotateCcw} onClick={() => changeShortcut(action)} />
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
