import { useEffect, useState } from 'react'

import { meansStalePin } from '@/bridge/failure-texts'

import type { Role } from '@/features/account/team-store'
import { isEmail, normalEmail } from '@/features/server/auth'
import { currentRun, syncNow } from '@/features/sync/engine'
import { invite, trustAsNewDevice } from '@/features/teams/actions'
import { emailOf, markVerified, removeVerification, type Member } from '@/features/teams/members'
import { Button } from '@/ui/button'
import { ConfirmDialog } from '@/ui/confirm-dialog'
import { Dialog } from '@/ui/dialog'
import { EmailField, Field } from '@/ui/field'
import { Select } from '@/ui/select'
import { useDialogState } from '@/ui/use-dialog-state'

export const roleNames: Record<Role, string> = {
  owner: 'Owner',
  admin: 'Admin',
  maintainer: 'Maintainer',
  viewer: 'Viewer',
}

const roleHints: Partial<Record<Role, string>> = {
  maintainer: "Uses and changes the team's entries.",
  viewer: "Uses the team's entries, and changes none.",
  admin: 'Also invites and removes people.',
}

export function InviteDialog({ teamId, onClose }: { teamId: string; onClose: () => void }) {
  const [email, setEmail] = useState('')
  const [role, setRole] = useState<Role>('maintainer')
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true, onDone: onClose })
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="Invite to the team"
      error={error}
      onSubmit={() => handleSubmit(() => invite(currentRun(), teamId, normalEmail(email), role))}
      buttons={
        <>
          <Button disabled={saving} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" busy={saving} disabled={!isEmail(email)}>
            Send invitation
          </Button>
        </>
      }
    >
      <EmailField value={email} onChange={setEmail} />
      <Field label="Role" hint={roleHints[role]}>
        <Select
          value={role}
          onChange={setRole}
          options={(['maintainer', 'viewer', 'admin'] as const).map(value => ({
            value,
            label: roleNames[value],
          }))}
        />
      </Field>
    </Dialog>
  )
}

export function SafetyNumberDialog({
  member,
  onChanged,
  onClose,
}: {
  member: Member
  onChanged: () => Promise<unknown>
  onClose: () => void
}) {
  const { saving, error, handleSubmit } = useDialogState({ isOpen: true, onDone: onClose })
  // While somebody compares the number, no other one takes its place: it would pass as compared.
  const [safety, show] = useState(member.safety)
  useEffect(() => {
    if (error) show(member.safety)
  }, [error])
  const ready = safety?.state === 'ready' ? safety : undefined
  const change = (work: () => Promise<unknown>) =>
    handleSubmit(async () => {
      // Reads the members again, also after a failure: if the safety number has changed, the new one then shows.
      await work().finally(onChanged)
      void syncNow() // the settings carry "verified" to this account's other devices
    })
  const verify = async () => {
    const answer = await markVerified(currentRun(), member, ready!.safetyNumber)
    if (answer.state !== 'ready') throw new Error(answer.state === 'refused' ? answer.reason : notPublished)
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="Safety number"
      description={
        ready
          ? `Compare it with ${emailOf(member)} in person or on a call.`
          : safety?.state === 'refused'
            ? safety.reason
            : notPublished
      }
      error={error}
      buttons={
        <>
          <Button autoFocus onClick={onClose}>
            {ready ? 'Cancel' : 'Close'}
          </Button>
          {ready && ready.status !== 'unverified' && (
            <Button disabled={saving} onClick={() => change(() => removeVerification(currentRun(), member))}>
              Remove verification
            </Button>
          )}
          {ready && ready.status !== 'verified' && (
            <Button variant="primary" busy={saving} onClick={() => change(verify)}>
              Mark as verified
            </Button>
          )}
        </>
      }
    >
      {ready && (
        <p
          aria-label="Safety number"
          className="grid grid-cols-4 justify-items-center gap-y-2 rounded-md bg-muted p-4 font-terminal text-lg select-text"
        >
          {ready.safetyNumber.match(/\d{5}/g)?.map((group, i) => (
            <span key={i}>{group} </span>
          ))}
        </p>
      )}
    </Dialog>
  )
}

const notPublished = 'They have not published their keys yet.'

/** Shows a button if trusting the team anew can end the refusal. `onTrusted` then tries again what was refused. */
export function TrustAsNew({
  teamId,
  refusal,
  onTrusted,
}: {
  teamId: string
  refusal: string
  onTrusted?: () => unknown
}) {
  const [isAsking, ask] = useState(false)
  return (
    <>
      {meansStalePin(refusal) && <Button onClick={() => ask(true)}>Trust as a new device…</Button>}
      {isAsking && (
        <ConfirmDialog
          title="Trust this team as a new device?"
          description="This device forgets what it has verified of the team, and believes the members and the key that the server shows now. Compare safety numbers afterwards."
          action="Trust the team"
          onConfirm={() => trustAsNewDevice(currentRun(), teamId).then(onTrusted)}
          onClose={() => ask(false)}
        />
      )}
    </>
  )
}
