import { FolderOpen } from 'lucide-react'
import { lazy, Suspense, useEffect, useState } from 'react'

import { callCommand, errorText, listenWindowEvent, mayCall, useSubscription } from '@/bridge'
import { Button } from '@/ui/button'
import { CutText } from '@/ui/cut-text'
import { Dialog } from '@/ui/dialog'
import { Field, PasswordInput, TextArea, TextInput } from '@/ui/field'
import { secretField } from '@/ui/secrets'
import { Segments } from '@/ui/segments'
import { useDialogState } from '@/ui/use-dialog-state'

import { generatedKey, importedKey, keyTypeName } from './keys'
import { ownOf } from '../account/team-store'
import { sameAccount } from '../records/records'
import { createEntry, updateEntry, useVault, type Entry } from '../records/vault-store'
import { useNewSecurityKey, type NewSecurityKey } from './use-new-security-key'

const SecurityKeyStep = lazy(() => import('./security-key-steps'))

type Source = 'ed25519' | 'rsa' | 'existing' | 'security-key'

const sources = [
  { value: 'ed25519', label: 'Generate Ed25519' },
  { value: 'rsa', label: 'Generate RSA' },
  { value: 'existing', label: 'Add a key you have' },
  { value: 'security-key', label: 'Security key' },
] as const

const isOffered = (source: Source) =>
  source === 'existing'
    ? mayCall('ssh_import_key')
    : source !== 'security-key' || mayCall('fido2_generate_key')

/** Much more than any key has. The field would need seconds for the text of a large log. */
const longestKey = 100_000

/** Makes a key or takes one that is there already. */
export function NewKeyDialog({
  dropped,
  only,
  vault,
  onAdded,
  onClose,
}: {
  /** The file whose drop on the window has opened the dialog. */
  dropped?: { path: string } | undefined
  /** Offers just this kind of key, for a form that can't use the other. */
  only?: 'ssh-key' | 'security-key'
  /** Where the key goes. */
  vault: string | null
  onAdded: (entry: Entry) => void
  onClose: () => void
}) {
  const [source, setSource] = useState<Source>(dropped ? 'existing' : 'ed25519')
  const [label, setLabel] = useState('')
  const [comment, setComment] = useState('')
  const [passphrase, setPassphrase] = useState('')
  const [given, setGiven] = useState<{ text: string; path?: string; error?: string }>({ text: '' })
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true, onDone: onClose })
  const isExisting = source === 'existing'
  const securityKey = useNewSecurityKey(
    source === 'security-key' || only === 'security-key',
    label,
    vault,
    onAdded,
  )
  const { step } = securityKey
  // While a security key makes a key, the dialog stays with it, even if a key file is dropped on the window.
  const isOnSecurityKey = source === 'security-key' || only === 'security-key' || step.name !== 'form'
  const usualLabel = isExisting ? given.path?.split('/').at(-1) : comment.trim()

  const read = async (choice: Promise<string | string[] | null> | string | null) => {
    try {
      const path = await choice
      if (typeof path !== 'string' || !mayCall('ssh_import_key')) return
      setSource('existing')
      const text = await callCommand('local_read_text_file', { path })
      if (text.length > longestKey) throw new Error('This file is too long for a key.')
      setGiven({ text, path })
    } catch (failure) {
      setGiven({ text: '', error: errorText(failure) })
    }
  }
  useEffect(() => {
    if (dropped) void read(dropped.path)
  }, [dropped])
  useSubscription(
    () => listenWindowEvent('window-drag-drop', ({ payload }) => void read(payload.paths[0] ?? null)),
    [],
  )

  const add = async () => {
    const key = await sameAccount('making a key', () =>
      isExisting
        ? importedKey(given.text, passphrase, given.path)
        : generatedKey(source, comment, passphrase),
    )
    // The file of a key that is here already brings its new certificate, which hosts and identities use at once.
    const known = ownOf(useVault.getState().entries.values(), vault).find(
      ({ fingerprint }) => fingerprint === key.fingerprint,
    )
    const { certificate } = key
    if (known && certificate) return onAdded(await updateEntry(known, { certificate }))
    const name = label.trim() || usualLabel || key.comment || `${keyTypeName(key.keyType)} key`
    onAdded(await createEntry('ssh-key', { ...key, label: name }, { teamId: vault }))
  }

  // Both dialogs below begin with the same fields, so React keeps those and their focus when the source changes.
  const frame = {
    open: true,
    title: only === 'security-key' ? 'New security key' : 'New key',
    className: only ? '' : 'w-152',
  }
  const naming = (
    <>
      {only !== 'security-key' && (
        <Segments
          label="Where the key comes from"
          value={source}
          onChange={setSource}
          options={sources.filter(({ value }) => isOffered(value) && (!only || value !== 'security-key'))}
        />
      )}
      <Field label="Name">
        <TextInput
          autoFocus
          value={label}
          placeholder={isOnSecurityKey ? securityKey.attached?.device?.name : usualLabel}
          onChange={event => setLabel(event.target.value)}
        />
      </Field>
    </>
  )

  if (isOnSecurityKey)
    return (
      <Dialog
        {...frame}
        // While the security key is at work, a slip must not close the dialog and lose the new key.
        onOpenChange={() => (step.name === 'form' || step.name === 'done') && onClose()}
        error={'error' in step ? step.error : ''}
        onSubmit={() => void securityKey.submit()}
        buttons={<SecurityKeyButtons form={securityKey} onClose={onClose} />}
      >
        {step.name === 'form' && naming}
        <Suspense fallback={<div className="h-40" />}>
          <SecurityKeyStep form={securityKey} />
        </Suspense>
      </Dialog>
    )

  return (
    <Dialog
      {...frame}
      onOpenChange={onClose}
      error={error}
      onSubmit={() => handleSubmit(add)}
      buttons={
        <>
          <Button disabled={saving} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" busy={saving} disabled={isExisting && !given.text.trim()}>
            {isExisting ? 'Add key' : 'Generate key'}
          </Button>
        </>
      }
    >
      {naming}
      {isExisting ? (
        <Field label="Private key" error={given.error}>
          <TextArea
            {...secretField}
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
                void read(
                  callCommand('plugin:dialog|open', {
                    options: { title: 'Choose a private key', defaultPath: '~/.ssh' },
                  }),
                )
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

function SecurityKeyButtons({
  form: { step, isReady },
  onClose,
}: {
  form: NewSecurityKey
  onClose: () => void
}) {
  if (step.name === 'done')
    return (
      <Button variant="primary" onClick={onClose}>
        Done
      </Button>
    )
  const isBusy = step.name === 'touch' || step.name === 'storing'
  const isUnstored = step.name === 'not stored'
  return (
    <>
      <Button disabled={isBusy} onClick={onClose}>
        {isUnstored ? 'Discard the key' : 'Cancel'}
      </Button>
      {/* A new button takes the focus over from the fields, which go with the form. */}
      <Button
        key={String(isBusy)}
        autoFocus={isBusy || isUnstored}
        type="submit"
        variant="primary"
        busy={isBusy}
        disabled={step.name === 'form' && !isReady}
      >
        {isUnstored ? 'Store again' : 'Generate key'}
      </Button>
    </>
  )
}
