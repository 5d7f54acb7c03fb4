import { test } from 'node:test'

import { surviveKills } from './upgrade-kills.mjs'

test('an upgrade that is killed after each request that makes the account loses nothing, and ends', t =>
  surviveKills(t, [
    ['register/finish'],
    ['send-verification-otp'],
    ['verify-email', 'with code'],
    ['login/finish'],
  ]))
