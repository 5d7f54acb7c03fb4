import { FolderOpen } from 'lucide-react'
import { useEffect, useState } from 'react'

import { callCommand, errorText } from '@/bridge'
import { Button } from '@/ui/button'
import { CutText } from '@/ui/cut-text'
import { Dialog } from '@/ui/dialog'
import { Field, PasswordInput, TextArea, TextInput } from '@/ui/field'
import { Segments } from '@/ui/segments'
import { useSubmission } from '@/ui/use-submission'

import { generatedKey, importedKey, keyTypeName } from './keys'
import { createEntry, type Entry } from './store'

type Source = 'ed25519' | 'rsa' | 'existing'

const sources = [
  { value: 'ed25519', label: 'Generate Ed25519' },
  { value: 'rsa', label: 'Generate RSA' },
  { value: 'existing', label: 'Add a key you have' },
] as const

/** Makes a key or takes one that is there already. */
export function NewKeyDialog({
  dropped,
  onAdded,
  onClose,
}: {
  /** The file that was dropped on the window last. */
  dropped: { path: string } | undefined
  onAdded: (entry: Entry) => void
  onClose: () => void
}) {
  const [source, setSource] = useState<Source>(dropped ? 'existing' : 'ed25519')
  const [label, setLabel] = useState('')
  const [comment, setComment] = useState('')
  const [passphrase, setPassphrase] = useState('')
  const [given, setGiven] = useState<{ text: string; path?: string; error?: string }>({ text: '' })
  const { busy, error, submit } = useSubmission(onClose)
  const isExisting = source === 'existing'
  const usualLabel = isExisting ? given.path?.split('/').at(-1) : comment.trim()

  const read = async (choice: Promise<string | string[] | null> | string) => {
    try {
      const path = await choice
      if (typeof path !== 'string') return
      setSource('existing')
      setGiven({ text: await callCommand('local_read_text_file', { path }), path })
    } catch (failure) {
      setGiven({ text: '', error: errorText(failure) })
    }
  }
  useEffect(() => {
    if (dropped) void read(dropped.path)
  }, [dropped])

  const add = async () => {
    const key = isExisting
      ? await importedKey(given.text, passphrase, given.path)
      : await generatedKey(source, comment, passphrase)
    const name = label.trim() || usualLabel || key.comment || `${keyTypeName(key.keyType)} key`
    onAdded(await createEntry('ssh-key', { ...key, label: name }))
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="New key"
      error={error}
      onSubmit={() => submit(add)}
      buttons={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" variant="primary" busy={busy} disabled={isExisting && !given.text.trim()}>
            {isExisting ? 'Add key' : 'Generate key'}
          </Button>
        </>
      }
    >
      <Segments label="Where the key comes from" value={source} onChange={setSource} options={sources} />
      <Field label="Name">
        <TextInput
          autoFocus
          value={label}
          placeholder={usualLabel}
          onChange={event => setLabel(event.target.value)}
        />
      </Field>
      {isExisting ? (
        <Field label="Private key" error={given.error}>
          <TextArea
            rows={4}
            wrap="off"
            value={given.text}
            onChange={event => setGiven({ text: event.target.value })}
            placeholder="Paste it here, or drop its file on this window"
            className="font-mono text-sm"
          />
          <div className="mt-1 flex items-center gap-3">
            <Button
              icon={FolderOpen}
              onClick={() =>
                void read(callCommand('plugin:dialog|open', { options: { title: 'Choose a private key' } }))
              }
            >
              Choose a file…
            </Button>
            <CutText className="text-sm text-muted-foreground">{given.path ?? ''}</CutText>
          </div>
        </Field>
      ) : (
        <Field label="Comment">
          <TextInput
            value={comment}
            placeholder="me@laptop"
            onChange={event => setComment(event.target.value)}
          />
        </Field>
      )}
      <Field
        label="Passphrase"
        hint={isExisting ? 'If the key has one.' : 'Optional: the vault protects the key already.'}
      >
        <PasswordInput value={passphrase} onChange={event => setPassphrase(event.target.value)} />
      </Field>
    </Dialog>
  )
}
