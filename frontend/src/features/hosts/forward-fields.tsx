import { ArrowRight, Plus, X } from 'lucide-react'
import { useRef } from 'react'

import { Button, IconButton } from '@/ui/button'
import { Checkbox } from '@/ui/checkbox'
import { ErrorLine } from '@/ui/error-line'
import { Field, FieldGroup, TextInput } from '@/ui/field'
import type { LeftFields } from '@/ui/use-left-fields'

import { stickyNote } from './host-choices'
import { forwardFaults, newForward, type ForwardDraft } from './host-draft'
import type { DraftProps } from './sign-in-fields'

const mostForwards = 32

export function ForwardFields({ draft: { forwards }, change, fields }: DraftProps) {
  const adding = useRef<HTMLButtonElement>(null)
  return (
    <FieldGroup label="Port forwards">
      {forwards.map((forward, i) => (
        <Forward
          key={forward.id}
          forward={forward}
          faults={forwardFaults(forward, forwards)}
          fields={fields}
          change={part => change({ forwards: forwards.with(i, { ...forward, ...part }) })}
          onRemove={() => {
            change({ forwards: forwards.toSpliced(i, 1) })
            adding.current?.focus()
          }}
        />
      ))}
      {forwards.length < mostForwards && (
        <Button
          ref={adding}
          icon={Plus}
          className="self-start"
          onClick={() => change({ forwards: [...forwards, newForward()] })}
        >
          Add a port forward
        </Button>
      )}
    </FieldGroup>
  )
}

function Forward({
  forward,
  faults,
  fields,
  change,
  onRemove,
}: {
  forward: ForwardDraft
  faults: ReturnType<typeof forwardFaults>
  fields: LeftFields
  change: (part: Partial<ForwardDraft>) => void
  onRemove: () => void
}) {
  type Member = keyof typeof faults
  const faultId = `${forward.id}-fault`
  const shown = (member: Member) => fields.shown(`${forward.id} ${member}`, faults[member])
  const field = (label: string, member: Member, placeholder?: string) => (
    <Field label={label} faultId={shown(member) && faultId}>
      <TextInput
        autoFocus={member === 'localPort' && !forward.stored && !forward.localPort}
        value={forward[member]}
        placeholder={placeholder}
        onChange={event => change({ [member]: event.target.value.trim() })}
        onBlur={() => forward[member] && fields.leave(`${forward.id} ${member}`)}
        className="tabular-nums"
      />
    </Field>
  )
  return (
    <div className="mb-1 flex flex-col gap-2 rounded-md border border-input px-3 pt-2 pb-3">
      <div className="grid grid-cols-[80px_16px_1fr_80px] items-end gap-2">
        {field('Local port', 'localPort', '8080')}
        <ArrowRight size={16} className="mb-2 text-muted-foreground" aria-hidden />
        {field('Target host', 'targetHost')}
        {field('Target port', 'targetPort', '80')}
      </div>
      <ErrorLine id={faultId}>{shown('localPort') || shown('targetHost') || shown('targetPort')}</ErrorLine>
      <div className="grid grid-cols-[1fr_auto_32px] items-center gap-3">
        <TextInput
          aria-label="Name of the forward"
          placeholder="Name (optional)"
          maxLength={80}
          value={forward.name}
          onChange={event => change({ name: event.target.value })}
        />
        <Checkbox checked={forward.sticks} onChange={sticks => change({ sticks })}>
          {stickyNote}
        </Checkbox>
        <IconButton label="Remove the forward" icon={X} onClick={onRemove} />
      </div>
    </div>
  )
}
