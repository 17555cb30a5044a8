import { expect, test } from 'vitest'
import { refusesCredentials } from './refusals.ts'

const refused = (statusCode: number, error: object) => ({ statusCode, responseBody: JSON.stringify({ error }) })

test.each<[string, object, boolean]>([
  ['an ended session', { kind: 'api-call', statusCode: 401 }, true],
  ['a list that isn’t given out', { status: 401 }, true],
  ['a wrong key, by its code', refused(400, { details: [{ reason: 'API_KEY_INVALID' }] }), true],
  ['a wrong key, in words', refused(400, { message: 'Incorrect API key provided' }), true],
  ['an account on hold', refused(403, { type: 'permission_error' }), false],
  ['a blocked country', { kind: 'api-call', statusCode: 403 }, false],
  ['an unpaid bill', refused(402, { message: 'Pay first' }), false],
])('whether signing in again or another key helps after %s', (_, error, helps) => expect(refusesCredentials(error)).toBe(helps))
