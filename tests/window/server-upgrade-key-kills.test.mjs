import { test } from 'node:test'

import { surviveKills } from './upgrade-kills.mjs'

test("an upgrade that is killed after each request that hands over the vault's keys loses nothing, and ends", t =>
  surviveKills(t, [
    ['complete-setup', 'with code'],
    ['stepup/verify'],
    ['save-signing-keys'],
    ['save-x25519-keys'],
    ['save-recovery-key'],
    ['confirm-recovery-key'],
  ]))
