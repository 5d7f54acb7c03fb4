import { CircleAlert } from 'lucide-react'
import { useNavigate } from 'react-router'

import { callCommand } from '@/bridge'
import { meansDamagedCache, meansMissingCache, meansNoKeyring, notOpened } from '@/bridge/failure-texts'
import { Button } from '@/ui/button'
import { EmptyState } from '@/ui/empty-state'
import { reportFailure } from '@/ui/notices'

import { useSigningIn } from './store'

const place = "The file cache.db in velith's data folder, usually ~/.local/share/com.morbask.velith,"

/** Makes a keyring by storing a first entry, for which the desktop asks for the new keyring's password. */
const makeKeyring = 'echo x | secret-tool store --label=velith a b'

/** Stands in the place of what can't be shown, since velith's data on this device doesn't open. */
export function DeviceFailure({
  title,
  error,
  onRetry,
}: {
  title: string
  error: string
  onRetry: () => void
}) {
  return (
    <EmptyState
      icon={CircleAlert}
      title={title}
      text={<WhatToDo error={error} />}
      action={
        <>
          <Button autoFocus onClick={onRetry}>
            Try again
          </Button>
          {meansMissingCache(error) && <WaysToBeginAnew />}
        </>
      }
    />
  )
}

function WaysToBeginAnew() {
  const navigate = useNavigate()
  const beginAt = (path: string) =>
    callCommand('cache_begin_anew').then(
      () => navigate(path, { replace: true }),
      reportFailure('Could not begin anew'),
    )
  const signIn = () => {
    useSigningIn.setState({ wantsSignIn: true })
    void beginAt('/auth/sign-in')
  }
  return (
    <>
      <Button onClick={signIn}>Sign in</Button>
      <Button variant="primary" onClick={() => void beginAt('/auth/local?restore')}>
        Restore a backup
      </Button>
    </>
  )
}

const WhatToDo = ({ error }: { error: string }) => (
  <>
    {error}
    {meansMissingCache(error) && (
      <>
        <span className="mt-2 block">
          {place} is gone. If it is in the trash or in a copy of your home folder, put it back and try again.
        </span>
        <span className="mt-2 block">
          Otherwise restore a backup. An account on a server comes back when you sign in.
        </span>
      </>
    )}
    {meansNoKeyring(error) && (
      <>
        <span className="mt-2 block">
          velith keeps its device key in the desktop's keyring, such as GNOME Keyring or KWallet, which must
          be running and unlocked.
        </span>
        <span className="mt-2 block">
          If you have none yet, make one: type this into a terminal, and choose a password where you are asked
          for one. A vault that is here already doesn't open with a new one: only its old keyring or a backup
          brings it back.
        </span>
        <code className="mt-2 block rounded-sm bg-input px-2 py-1 font-terminal text-sm text-foreground">
          {makeKeyring}
        </code>
        <span className="mt-2 block">It needs the packages gnome-keyring and libsecret-tools.</span>
      </>
    )}
    {error === notOpened && (
      <span className="mt-2 block">
        {place} is left as it is. The disk may be full or read-only: free some space and try again.
      </span>
    )}
    {meansDamagedCache(error) && (
      <span className="mt-2 block">
        {place} is damaged, and velith could not make a new one with what can still be read. The disk may be
        full: free some space and try again.
      </span>
    )}
  </>
)
