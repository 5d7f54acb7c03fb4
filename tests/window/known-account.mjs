// An account "u1" whose keys are known, and an identity that another of its devices has sealed.
export const exportKey = 'AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8'

export const noDerivation = { argon2Salt: '', argon2Params: { memoryKb: 0, iterations: 0, parallelism: 0 } }

export const encryptionData = {
  encryptedDek: 'JuY6bN3sVGmyCQ5AIqGVac1djYO0sQISUBooY1e2ZZzNS6AZMuxW43Hg4wGIkdhY',
  dekNonce: 'AAAAAAAAAAAAAAAA',
  ...noDerivation,
  dekVersion: 1,
  encryptedSigningKey: '5g4AMZg0Fg4DSD3f+/JkDel5aF7EHezpG1atQHUJvrYp8qDF9psXgQ+HlqDKagwA',
  signingKeyNonce: 'AQEBAQEBAQEBAQEB',
}

/** The entry "k1". */
export const sealedIdentity = {
  encryptedCek: 'Js7A8Vj01s7DiP0fOzKkzSm5qJ4E3Swp25ZtgLXJfnYnNKvPxYMk7al9FHGFk8fz',
  cekNonce: 'AQEBAQEBAQEBAQEB',
  encryptedPayload:
    'MdZs3wm5NJfdzd8t+5YIUB9N0+cNcKrLJ4+t7ACX5+IvZeLDUpgBYDGR0milewW0d+IjGP+hcQJZFdShHtz3JoWoniU4I7/yYtrDavqH+Hl3FIBbmDQbpTV2NjFilMM=',
  payloadNonce: 'AgICAgICAgICAgIC',
  payloadAad: 'user_id:u1|entry_id:k1|type:identity|version:1',
}
