const keyringFailure = 'Failed to encrypt/decrypt cache database.'
const damage = 'database disk image is malformed'

/** Why velith's data on this device doesn't open, and what to do where that is known. */
export const DeviceFailure = ({ error }: { error: string }) => (
  <>
    {error}
    {error === keyringFailure && (
      <span className="mt-2 block">
        velith keeps its device key in the desktop's keyring, such as GNOME Keyring or KWallet. The keyring
        must be running, have a default keyring and be unlocked.
      </span>
    )}
    {error.includes(damage) && (
      <span className="mt-2 block">
        The file cache.db in velith's data folder, usually ~/.local/share/com.morbask.velith, is damaged. Move
        it to another folder and try again: velith then begins anew. A server's entries come back when you
        sign in, a local vault comes back from a backup.
      </span>
    )}
  </>
)
