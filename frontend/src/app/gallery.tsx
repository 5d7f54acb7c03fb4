import { Copy, Pencil, Server, Star, Trash2 } from 'lucide-react'
import { useState } from 'react'

import { Button, IconButton } from '@/ui/button'
import { Checkbox } from '@/ui/checkbox'
import { Dialog } from '@/ui/dialog'
import { EmptyState, Loading } from '@/ui/empty-state'
import { ErrorLine } from '@/ui/error-line'
import { Field, PasswordInput, TextArea, TextInput } from '@/ui/field'
import { LastCell, rowLook, UnreadableRow } from '@/ui/list-page'
import { Menu, type MenuEntries } from '@/ui/menu'
import { Popover } from '@/ui/popover'
import { RecordList } from '@/ui/record-list'
import { Segments } from '@/ui/segments'
import { Select } from '@/ui/select'
import { Switch } from '@/ui/switch'
import { useSelection } from '@/ui/use-selection'

const choices = [
  { value: 'password', label: 'Password' },
  { value: 'key', label: 'SSH key' },
] as const

const rows = [{ id: 'web1' }, { id: 'web2' }, { id: 'broken' }]

const variants = ['primary', 'secondary', 'ghost', 'destructive'] as const

const menu: MenuEntries = [
  { label: 'Connect', icon: Server, shortcut: 'Enter' },
  { label: 'Edit', icon: Pencil, shortcut: 'F2' },
  { label: 'Favourite', icon: Star },
  { label: 'Move to folder', items: [{ label: 'Production' }, { label: 'Lab', checked: true }] },
  'line',
  { label: 'Delete', icon: Trash2, shortcut: 'Delete', danger: true },
]

/** Every control in every state, for those who work on the look. Only the development build has this page. */
export function Gallery() {
  const [isOn, setOn] = useState(true)
  const [choice, setChoice] = useState<'password' | 'key'>('password')
  const [isOpen, setOpen] = useState(false)
  return (
    <main className="grid h-screen grid-cols-2 content-start gap-6 overflow-auto p-6">
      {variants.map(variant => (
        <section key={variant} className="flex items-center gap-2">
          <Button variant={variant}>Create vault</Button>
          <Button variant={variant} icon={Copy}>
            Copy
          </Button>
          <Button variant={variant} icon={Copy} busy>
            Copy
          </Button>
          <Button variant={variant} busy>
            Create vault
          </Button>
          <Button variant={variant} disabled>
            Disabled
          </Button>
          <IconButton variant={variant} label="Edit" icon={Pencil} />
        </section>
      ))}
      <section className="flex flex-col gap-4">
        <Field label="Name">
          <TextInput placeholder="web1" />
        </Field>
        <Field label="Address" error="An address has no blanks.">
          <TextInput defaultValue="10.0. 0.5" />
        </Field>
        <Field label="Password" hint="At least 8 characters.">
          <PasswordInput defaultValue="Quagga" />
        </Field>
        <Field label="Sign in with">
          <Select value={choice} onChange={setChoice} options={choices} />
        </Field>
        <Segments label="Sign in with" value={choice} onChange={setChoice} options={choices} />
        <Rows />
      </section>
      <section className="flex flex-col items-start gap-4">
        <Field label="Notes" className="w-full">
          <TextArea defaultValue="Rack 4" />
        </Field>
        <Switch label="Scrolling" checked={isOn} onChange={setOn} />
        <Checkbox checked={isOn} onChange={setOn}>
          I have saved my recovery key.
        </Checkbox>
        <ErrorLine>Wrong password</ErrorLine>
        <div className="flex gap-2">
          <Menu trigger={<Button>Menu</Button>} entries={menu} align="start" />
          <Popover label="Ports" trigger={<Button>Popover</Button>} className="w-80 p-4">
            8080 → db:5432
          </Popover>
          <Button variant="primary" onClick={() => setOpen(true)}>
            Dialog
          </Button>
        </div>
        <Loading />
      </section>
      <section className="col-span-2 flex h-64 rounded-lg border">
        <EmptyState
          icon={Server}
          title="No hosts yet"
          text="Add a server and open its terminal."
          action={<Button variant="primary">New host</Button>}
        />
      </section>
      <Dialog
        open={isOpen}
        onOpenChange={setOpen}
        title="Delete web1?"
        description="Two hosts connect through it: db1 and db2."
        error="Cache operation failed."
        buttons={
          <>
            <Button onClick={() => setOpen(false)}>Cancel</Button>
            <Button variant="destructive">Delete host</Button>
          </>
        }
      >
        <Field label="Type its name">
          <TextInput />
        </Field>
      </Dialog>
    </main>
  )
}

/** A sample of the screens that come before the vault is open, in their frame. */
export function Screen() {
  return (
    <form className="flex flex-col gap-4 rounded-lg border border-border bg-card p-6">
      <div>
        <h1 className="text-lg font-semibold">Use without an account</h1>
        <p className="text-muted-foreground">Everything stays on this device.</p>
      </div>
      <Field label="Name (optional)">
        <TextInput placeholder="e.g. Work laptop" autoFocus />
      </Field>
      <Field label="Password" hint="It unlocks this account on this device.">
        <PasswordInput />
      </Field>
      <Button variant="primary">Create local account</Button>
    </form>
  )
}

function Rows() {
  const { active, ids, select } = useSelection(rows)
  return (
    <RecordList
      label="Rows"
      items={rows}
      keyOf={({ id }) => id}
      active={active?.id ?? null}
      selected={ids}
      onSelect={select}
      onOpen={() => {}}
      render={({ id }) =>
        id === 'broken' ? (
          <UnreadableRow reason="Decryption failed" onDelete={() => {}} />
        ) : (
          <div className={rowLook}>
            <Server size={16} aria-hidden />
            {id}
            <LastCell>yesterday</LastCell>
          </div>
        )
      }
    />
  )
}
