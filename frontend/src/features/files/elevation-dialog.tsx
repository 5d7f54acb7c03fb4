import { useRef, useState } from 'react'

import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { Field, PasswordInput } from '@/ui/field'

import { takesText, useDialogKeys } from '../prompts/quiet-keys'
import type { ElevationStatus } from './privilege'

/**
 * Asks for sudo's password. A server can take its time until it wants one, and somebody may be typing into a terminal by
 * then, perhaps another server's password. So the dialog takes the keys only once they have paused.
 */
export default function ElevationDialog({
  asker,
  hostName,
  username,
  elevate,
  onClose,
}: {
  /** What had the keyboard when somebody asked for root. While it still has it, they wait for this dialog. */
  asker?: Element | null
  hostName: string
  username: string | undefined
  /** Gives nothing after a failure that was told of. */
  elevate: (password: string) => Promise<ElevationStatus | undefined>
  onClose: () => void
}) {
  const [password, setPassword] = useState('')
  const [isElevating, setElevating] = useState(false)
  const [wasWrong, setWrong] = useState(false)
  const field = useRef<HTMLInputElement>(null)
  const [isAwaited] = useState(() => document.activeElement === asker || !takesText(document.activeElement))
  const { takesKeys, onFocus } = useDialogKeys(() => field.current?.focus(), isAwaited)

  async function submit() {
    if (!password || isElevating) return
    setWrong(false)
    setElevating(true)
    const status = await elevate(password)
    setElevating(false)
    setPassword('')
    if (status === undefined || status === 'elevated') return onClose()
    setWrong(status === 'wrongPassword')
    field.current?.focus()
  }

  return (
    <Dialog
      open
      // Closing the dialog wouldn't stop the switch that is under way, and root would come as a surprise.
      onOpenChange={() => takesKeys && !isElevating && onClose()}
      takesKeys={takesKeys}
      onOpenAutoFocus={event => isAwaited || event.preventDefault()}
      title="Elevate to root"
      description={
        <>
          sudo on <bdi>{hostName || 'this host'}</bdi> asks for the password of{' '}
          <bdi>{username || 'the user'}</bdi>. velith keeps it in memory while this session runs as root, for
          archive operations, and wipes it when you drop root or disconnect.
        </>
      }
      onSubmit={() => void submit()}
      buttons={
        <>
          <Button disabled={isElevating} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" disabled={!password} aria-busy={isElevating}>
            {isElevating ? 'Elevating…' : 'Elevate'}
          </Button>
        </>
      }
    >
      <Field label="Password" error={wasWrong ? 'sudo did not accept the password.' : undefined}>
        <PasswordInput
          ref={field}
          autoFocus={isAwaited}
          onFocus={onFocus}
          readOnly={isElevating}
          value={password}
          onChange={event => setPassword(event.target.value)}
        />
      </Field>
    </Dialog>
  )
}
