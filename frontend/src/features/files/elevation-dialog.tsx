import { useRef, useState } from 'react'
import { useStore } from 'zustand'

import { Button } from '@/ui/button'
import { Dialog } from '@/ui/dialog'
import { Field, PasswordInput } from '@/ui/field'

import { getSession } from '../sftp/store'
import type { Browser } from './browser'
import { elevate } from './privilege'

/** Asks for sudo's password. */
export default function ElevationDialog({ browser, onClose }: { browser: Browser; onClose: () => void }) {
  const { side, switching } = useStore(browser)
  const info = getSession(side.sessionId ?? '')?.info
  const [password, setPassword] = useState('')
  const [wasWrong, setWrong] = useState(false)
  const field = useRef<HTMLInputElement>(null)

  async function submit() {
    if (!password || switching) return
    setWrong(false)
    const status = await elevate(browser, password)
    setPassword('')
    if (status === undefined || status === 'elevated') return onClose()
    setWrong(status === 'wrongPassword')
    field.current?.focus()
  }

  return (
    <Dialog
      open
      // Closing the dialog wouldn't stop the switch that is under way, and root would come as a surprise.
      onOpenChange={() => switching || onClose()}
      title="Elevate to root"
      description={
        <>
          sudo on <bdi>{side.name || 'this host'}</bdi> asks for the password of{' '}
          <bdi>{info?.username || 'the user'}</bdi>. velith keeps it in memory while this session runs as
          root, for archive operations, and wipes it when you drop root or disconnect.
        </>
      }
      onSubmit={() => void submit()}
      buttons={
        <>
          <Button disabled={switching !== undefined} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" disabled={!password} aria-busy={switching !== undefined}>
            {switching ? 'Elevating…' : 'Elevate'}
          </Button>
        </>
      }
    >
      <Field label="Password" error={wasWrong ? 'sudo did not accept the password.' : undefined}>
        <PasswordInput
          ref={field}
          autoFocus
          readOnly={switching !== undefined}
          value={password}
          onChange={event => setPassword(event.target.value)}
        />
      </Field>
    </Dialog>
  )
}
