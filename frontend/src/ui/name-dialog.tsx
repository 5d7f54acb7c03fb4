import { useState } from 'react'

import { Button } from './button'
import { Dialog } from './dialog'
import { Field, TextInput } from './field'
import { useDialogState } from './use-dialog-state'

export function NameDialog(props: {
  title: string
  action: string
  name?: string
  onSave: (name: string) => Promise<unknown>
  onClose: () => void
}) {
  const [text, setText] = useState(props.name ?? '')
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true, onDone: props.onClose })
  return (
    <Dialog
      open
      onOpenChange={props.onClose}
      title={props.title}
      error={error}
      onSubmit={() => handleSubmit(() => props.onSave(text.trim()))}
      buttons={
        <>
          <Button disabled={saving} onClick={props.onClose}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" busy={saving} disabled={!text.trim()}>
            {props.action}
          </Button>
        </>
      }
    >
      <Field label="Name">
        <TextInput value={text} maxLength={80} onChange={event => setText(event.target.value)} />
      </Field>
    </Dialog>
  )
}
