const keyringFailure = 'Failed to encrypt/decrypt cache database.'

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
  </>
)
