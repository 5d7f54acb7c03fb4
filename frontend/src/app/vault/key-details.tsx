import { Download } from 'lucide-react'
import { useEffect, useState, type ReactNode } from 'react'

import { errorText } from '@/bridge'
import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { Field, FieldGroup, TextInput } from '@/ui/field'
import { useDialogState } from '@/ui/use-dialog-state'
import { listed } from '@/ui/words'

import { copyPart } from '@/features/vault/copying'
import { exportKey, keyTypeName } from '@/features/vault/keys'
import { PublicKey } from '@/features/vault/public-key'
import { readEntry, updateEntry, type Entry } from '@/features/records/vault-store'
import { useUsers } from '@/features/hosts/users'

export function KeyDetails({ entry, onClose }: { entry: Entry; onClose: () => void }) {
  const { entryId } = entry
  const [label, setLabel] = useState(entry.label)
  const [read, setRead] = useState<{ publicKey?: string; error?: string }>({})
  const { hosts, identities } = useUsers([entryId])
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true, onDone: onClose })

  useEffect(() => {
    readEntry(entryId, false).then(
      ({ publicKey }) => setRead({ publicKey }),
      failure => setRead({ error: errorText(failure) }),
    )
  }, [entryId])

  const save = async () => {
    if (label.trim() !== entry.label) await updateEntry(entry, { label: label.trim() })
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={`${keyTypeName(entry.keyType)} key`}
      error={error || read.error}
      onSubmit={() => handleSubmit(save)}
      buttons={
        <>
          <Button icon={Download} className="mr-auto" onClick={() => void exportKey(entryId)}>
            Export
          </Button>
          <Button disabled={saving} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" busy={saving} disabled={!label.trim()}>
            Save
          </Button>
        </>
      }
    >
      <Field label="Name">
        <TextInput value={label} onChange={event => setLabel(event.target.value)} />
      </Field>
      <Fact label="Fingerprint">
        <code className="font-terminal text-sm whitespace-nowrap">{entry.fingerprint}</code>
      </Fact>
      <PublicKey
        text={read.publicKey}
        className="h-16 overflow-y-auto"
        onCopy={() => void copyPart(entryId, 'publicKey')}
      />
      {entry.hasCertificate && <Fact label="Certificate">{certificateText(entry.certValidBefore)}</Fact>}
      <Fact label="Used by">{hosts.length > 0 ? listed(hosts, 12) : 'No host'}</Fact>
      {identities.length > 0 && <Fact label="In identities">{listed(identities, 12)}</Fact>}
    </Dialog>
  )
}

const Fact = ({ label, children }: { label: string; children: ReactNode }) => (
  <FieldGroup label={label}>
    <bdi className="wrap-anywhere select-text">{children}</bdi>
  </FieldGroup>
)

/** `end` is in seconds. "For ever" is the largest 64-bit number, which arrives as -1. */
function certificateText(end: number | undefined): string {
  if (end === undefined) return "Can't be read"
  const date = new Date(end * 1000)
  if (end < 0 || Number.isNaN(date.getTime())) return 'Valid for ever'
  const when = date.toLocaleString('en-GB', { dateStyle: 'long', timeStyle: 'short' })
  return date.getTime() < Date.now() ? `Expired on ${when}` : `Valid until ${when}`
}
