import { meansDamagedCache, meansNoKeyring, notOpened } from '@/bridge/failure-texts'

const place = "The file cache.db in velith's data folder, usually ~/.local/share/com.morbask.velith,"

/** Makes a keyring by storing a first entry, for which the desktop asks for the new keyring's password. */
const makeKeyring = 'echo x | secret-tool store --label=velith a b'

/** Why velith's data on this device doesn't open, and what to do where that is known. */
export const DeviceFailure = ({ error }: { error: string }) => (
  <>
    {error}
    {meansNoKeyring(error) && (
      <>
        <span className="mt-2 block">
          velith keeps its device key in the desktop's keyring, such as GNOME Keyring or KWallet, which must
          be running and unlocked.
        </span>
        <span className="mt-2 block">
          If you have none yet, make one: type this into a terminal, and choose a password where you are asked
          for one.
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
