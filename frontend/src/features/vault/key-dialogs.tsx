import { Copy, Download } from 'lucide-react'
import { useEffect, useState } from 'react'

import { callCommand, errorText } from '@/bridge'
import type { EntryData } from '@/bridge/commands.gen'
import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { Field, PasswordInput, TextArea, TextInput } from '@/ui/field'
import { reportFailure, toast } from '@/ui/notices'
import { Select } from '@/ui/select'
import { useSubmission } from '@/ui/use-submission'

import { useHosts } from '../hosts/store'
import { createEntry, updateEntry, type Entry, type KeyPayload } from './store'

type Source = 'ed25519' | 'rsa' | 'paste'

/** Makes a key or takes one that is there already. */
export function NewKeyDialog({ onClose }: { onClose: () => void }) {
  const [source, setSource] = useState<Source>('ed25519')
  const [label, setLabel] = useState('')
  const [comment, setComment] = useState('')
  const [text, setText] = useState('')
  const [passphrase, setPassphrase] = useState('')
  const { busy, error, submit } = useSubmission(onClose)
  const isComplete = source !== 'paste' || text.trim() !== ''

  const save = () => {
    if (!isComplete) return
    submit(async () => {
      const payload =
        source === 'paste' ? await imported(text, passphrase) : await generated(source, comment, passphrase)
      await createEntry('ssh-key', {
        ...payload,
        label: label.trim() || payload.comment || 'SSH key',
        passphrase: passphrase || undefined,
      })
    })
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="New key"
      error={error}
      onSubmit={save}
      buttons={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" variant="primary" busy={busy} disabled={!isComplete}>
            {source === 'paste' ? 'Add key' : 'Generate key'}
          </Button>
        </>
      }
    >
      <Field label="Kind">
        <Select
          value={source}
          onChange={setSource}
          options={[
            { value: 'ed25519', label: 'Generate Ed25519' },
            { value: 'rsa', label: 'Generate RSA' },
            { value: 'paste', label: 'Add a key that I have' },
          ]}
        />
      </Field>
      <Field label="Name">
        <TextInput value={label} onChange={event => setLabel(event.target.value)} />
      </Field>
      {source === 'paste' ? (
        <Field label="Private key" hint="OpenSSH, PEM or PuTTY. A file can be dropped here.">
          <TextArea
            rows={6}
            value={text}
            onChange={event => setText(event.target.value)}
            placeholder="-----BEGIN OPENSSH PRIVATE KEY-----"
            className="font-mono text-sm"
          />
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
        hint={source === 'paste' ? 'If the key has one.' : 'Optional: the vault protects the key already.'}
      >
        <PasswordInput value={passphrase} onChange={event => setPassphrase(event.target.value)} />
      </Field>
    </Dialog>
  )
}

async function generated(
  keyType: string,
  comment: string,
  passphrase: string,
): Promise<Omit<KeyPayload, 'label'>> {
  const key = await callCommand('ssh_generate_keypair', {
    keyType,
    comment: comment.trim() || null,
    passphrase: passphrase || null,
  })
  return { ...key, comment: key.comment || undefined }
}

async function imported(content: string, passphrase: string): Promise<Omit<KeyPayload, 'label'>> {
  const key = await callCommand('ssh_import_key', { content, passphrase: passphrase || null })
  return {
    keyType: key.key_type,
    privateKey: key.private_key,
    publicKey: key.public_key,
    fingerprint: key.fingerprint,
    comment: key.comment ?? undefined,
    originalPrivateKey: key.original_private_key ?? undefined,
    originalFormat: key.original_format ?? undefined,
  }
}

export function KeyDetails({
  entry,
  onExport,
  onClose,
}: {
  entry: Entry
  onExport: (entry: Entry) => Promise<void>
  onClose: () => void
}) {
  const [data, setData] = useState<EntryData>()
  const [failure, setFailure] = useState('')
  const [label, setLabel] = useState(entry.label)
  const hosts = useHosts(state => state.hosts)
  const users = [...hosts.values()].filter(host => host.sshKeyId === entry.entryId)
  const { busy, error, submit } = useSubmission(onClose)

  useEffect(() => {
    callCommand('vm_get_entry_data', { entryId: entry.entryId, includeSensitive: false }).then(
      setData,
      failure => setFailure(errorText(failure)),
    )
  }, [entry])

  const copy = (text: string) =>
    void callCommand('plugin:clipboard-manager|write_text', { text }).then(
      () => toast.success('Public key copied'),
      reportFailure('Could not copy to the clipboard'),
    )

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={entry.label}
      error={error || failure}
      onSubmit={() =>
        submit(
          async () => label.trim() && label !== entry.label && updateEntry(entry, { label: label.trim() }),
        )
      }
      buttons={
        <>
          <Button
            icon={Download}
            className="mr-auto"
            onClick={() => void onExport(entry).catch(reportFailure('Could not export the key'))}
          >
            Export
          </Button>
          <Button onClick={onClose}>Cancel</Button>
          <Button type="submit" variant="primary" busy={busy}>
            Save
          </Button>
        </>
      }
    >
      <Field label="Name">
        <TextInput value={label} onChange={event => setLabel(event.target.value)} />
      </Field>
      <Fact label="Fingerprint" text={entry.fingerprint} />
      <div className="flex flex-col gap-1">
        <div className="flex items-center">
          <span className="grow text-sm font-medium">Public key</span>
          <Button
            variant="ghost"
            icon={Copy}
            disabled={!data?.publicKey}
            onClick={() => copy(data?.publicKey ?? '')}
          >
            Copy
          </Button>
        </div>
        <code className="max-h-24 overflow-y-auto rounded-md border border-input bg-muted p-2 font-mono text-xs wrap-anywhere select-text">
          {data?.publicKey}
        </code>
      </div>
      {data?.certificateMetadata && (
        <Fact
          label="Certificate"
          text={`Valid until ${certificateEnd(data.certificateMetadata.validBefore)}`}
        />
      )}
      <Fact label="Used by" text={users.length > 0 ? users.map(({ name }) => name).join(', ') : 'No host'} />
    </Dialog>
  )
}

const Fact = ({ label, text }: { label: string; text: string | undefined }) => (
  <div className="flex flex-col gap-1">
    <span className="text-sm font-medium">{label}</span>
    <span className="wrap-anywhere select-text">{text}</span>
  </div>
)

/** In seconds; beyond what a number holds it has no end. */
const certificateEnd = (time: number) =>
  time > Number.MAX_SAFE_INTEGER ? 'for ever' : new Date(time * 1000).toLocaleString()
