import { Copy } from 'lucide-react'
import { useState } from 'react'

import { callCommand } from '@/bridge'
import type { CreatedKey } from '@/bridge/commands.gen'
import { Button, IconButton } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { Field, FieldGroup, TextInput } from '@/ui/field'
import { copySecret } from '@/ui/secrets'
import { useDialogState } from '@/ui/use-dialog-state'

export const endpointOf = (port: number) => `http://127.0.0.1:${port}/mcp`

/** Settings in the form that most agents read. A command line would show the key to all users of the computer. */
const settingsOf = (port: number, token: string) =>
  JSON.stringify(
    {
      mcpServers: {
        velith: { type: 'http', url: endpointOf(port), headers: { Authorization: `Bearer ${token}` } },
      },
    },
    null,
    2,
  )

/** Asks for a name, and then shows the new key for the only time. */
export function NewAgentDialog({ port, onClose }: { port: number; onClose: () => void }) {
  const [name, setName] = useState('')
  const [created, setCreated] = useState<CreatedKey>()
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true })
  const create = () => void handleSubmit(() => callCommand('agents_create_key', { name }).then(setCreated))

  if (!created)
    return (
      <Dialog
        open
        onOpenChange={onClose}
        title="New agent"
        onSubmit={create}
        buttons={
          <>
            <Button onClick={onClose}>Cancel</Button>
            <Button type="submit" variant="primary" busy={saving}>
              Create key
            </Button>
          </>
        }
      >
        <Field label="Name" hint="Its questions and its activity carry this name." error={error}>
          <TextInput autoFocus value={name} onChange={event => setName(event.target.value)} />
        </Field>
      </Dialog>
    )

  const { key, token } = created
  return (
    <Dialog
      open
      onOpenChange={onClose}
      className="w-140!"
      title={
        <>
          The key of <bdi>{key.name}</bdi>
        </>
      }
      description="You won't see this key again."
      buttons={
        <Button variant="primary" onClick={onClose}>
          Done
        </Button>
      }
    >
      <Secret label="Key" text={token} hasFocus />
      <Secret label="Settings" text={settingsOf(port, token)} />
      <p className="text-sm text-muted-foreground">
        Add this to your agent's settings for MCP servers, or enter the address and the header there.
      </p>
    </Dialog>
  )
}

function Secret({ label, text, hasFocus }: { label: string; text: string; hasFocus?: boolean }) {
  return (
    <FieldGroup label={label}>
      <div className="flex items-start gap-2">
        <code className="min-w-0 grow rounded-md border border-input bg-muted px-2 py-1.5 font-terminal whitespace-pre-wrap wrap-anywhere">
          {text}
        </code>
        <IconButton
          label={`Copy ${label.toLowerCase()}`}
          icon={Copy}
          autoFocus={hasFocus}
          onClick={() => void copySecret(text, `${label} copied`)}
        />
      </div>
    </FieldGroup>
  )
}
