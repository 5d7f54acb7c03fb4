import { useState } from 'react'
import { useStore } from 'zustand'

import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { Field, FieldGroup, TextInput } from '@/ui/field'
import { Segments } from '@/ui/segments'

import { countOf } from '../sftp/format'
import { nameRefusal, parentOf } from '../sftp/paths'
import { suggestedStem, whyNotPackable, withEnding, type Format } from './archive-names'
import { pack } from './archives'
import type { Browser } from './browser'
import { asRoot, type Entry } from './side'

const formats: Format[] = ['tar.gz', 'zip']

export default function NewArchiveDialog({
  browser,
  entries,
  onClose,
}: {
  browser: Browser
  entries: readonly Entry[]
  onClose: () => void
}) {
  const { side, tools, entries: neighbours } = useStore(browser)
  const lacks = (format: Format) => whyNotPackable(tools, format)
  const [format, setFormat] = useState(formats.find(format => !lacks(format)) ?? 'tar.gz')
  const [name, setName] = useState(`${suggestedStem(entries)}.${format}`)
  const [fault, setFault] = useState<string>()

  const changeFormat = (next: Format) => {
    setName(`${withEnding(name, format).slice(0, -format.length)}${next}`)
    setFormat(next)
    setFault(undefined)
  }
  const submit = () => {
    const whole = withEnding(name, format)
    const isTaken = (name: string) => neighbours.some(entry => entry.name === name)
    const refusal = nameRefusal(name, () => false) ?? nameRefusal(whole, isTaken)
    if (refusal) return setFault(refusal)
    const names = entries.map(({ name }) => name)
    // The pane shows how the packing goes: nobody waits in a dialog for a large folder.
    void pack(browser, parentOf(entries[0]!.path), names, whole, format)
    onClose()
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="New archive"
      description={
        <>
          Packs <bdi>{entries.length === 1 ? entries[0]!.name : countOf(entries.length, 'item')}</bdi> on{' '}
          <bdi>{side.name}</bdi>
          {asRoot(side)}.
        </>
      }
      onSubmit={submit}
      buttons={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" variant="primary">
            Create archive
          </Button>
        </>
      }
    >
      <Field label="Name" error={fault}>
        <TextInput
          autoFocus
          value={name}
          onFocus={({ target }) =>
            target.setSelectionRange(0, withEnding(name, format).length - format.length - 1)
          }
          onChange={event => {
            setName(event.target.value)
            setFault(undefined)
          }}
        />
      </Field>
      <FieldGroup label="Format">
        <Segments
          label="Format"
          value={format}
          onChange={changeFormat}
          options={formats.map(value => ({ value, label: value, disabled: lacks(value) !== undefined }))}
        />
        {formats.filter(lacks).map(format => (
          <p key={format} className="text-sm text-muted-foreground">
            {format}: {lacks(format)}
          </p>
        ))}
      </FieldGroup>
    </Dialog>
  )
}
