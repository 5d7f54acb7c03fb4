import { expect, test } from 'vitest'

import type { SessionEnd } from '@/bridge/commands.gen'

import { endText } from './end-text'

const lost = (kind: string, message?: string) => ({ exitStatus: null, lost: { kind, message } }) as SessionEnd

test.each([
  [null, 'Session ended'],
  [{ exitStatus: 0, lost: null }, 'Session ended'],
  [{ exitStatus: 130, lost: null }, 'Session ended with status 130'],
  [lost('timedOut'), 'The host stopped responding'],
  [lost('closedByHost', 'Going down'), 'The host closed the connection: "Going down"'],
  [lost('closedByHost', ''), 'The connection was lost'],
  [lost('other', 'socket error 104'), 'The connection was lost'],
])('%j reads "%s"', (end, text) => expect(endText(end)).toBe(text))
