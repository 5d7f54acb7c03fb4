import { expect, test } from 'vitest'

import { parseEnvironmentRecord } from './environment'

const record = {
  environment: 'prod',
  apiUrl: 'https://api.example',
  releaseApiUrl: 'https://api.example/x',
  buildChannel: null,
  deeplinkScheme: 'velith',
}

test('the record counts as a whole', () => {
  expect(parseEnvironmentRecord(record)).toBe(record)
  for (const fault of [
    { environment: 'test' },
    { apiUrl: 'http://api.example' },
    { releaseApiUrl: 'api' },
    { buildChannel: undefined },
    { deeplinkScheme: '' },
  ])
    expect(parseEnvironmentRecord({ ...record, ...fault })).toBeNull()
  expect([undefined, null, 'prod'].map(parseEnvironmentRecord)).toEqual([null, null, null])
})
