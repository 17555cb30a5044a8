/*
 * Checks the two pure functions behind the server setting: what stays pending after a selection,
 * and which value is saved for it.
 */
import { expect, test } from 'vitest'
import { pickServer, serverForOption } from './server-choice.ts'

/**
 * A custom server in effect, whose address should replace the typed `x` when Custom is picked
 * again.
 */
const at = { option: 'custom', baseUrl: 'https://here.example' } as const

test.each([
  ['an option that is none', 'odd', { option: 'default', baseUrl: '' } as const, { pending: 'local', address: 'x' }],
  ['the one in effect', 'default', { option: 'default', baseUrl: '' } as const, { address: 'x' }],
  ['another one', 'staging', at, { pending: 'staging', address: 'x' }],
  ['the custom one in effect, to change its address', 'custom', at, { pending: 'custom', address: 'https://here.example' }],
])('selecting %s', (_, picked, current, after) => expect(pickServer(picked, current, { pending: 'local', address: 'x' })).toEqual(after))

test('an address of another kind is not saved', () => {
  // Spaces around the address are trimmed before saving.
  expect(serverForOption('custom', ' https://a.example ')).toEqual({ server: { custom: 'https://a.example' } })
  // The first two don't parse as URLs. The third does, but its protocol is neither `http:` nor
  // `https:`.
  expect(['', 'a.example', 'file:///etc'].map((address) => serverForOption('custom', address))).toEqual([undefined, undefined, undefined])
  expect(serverForOption('default', '')).toEqual({})
})
