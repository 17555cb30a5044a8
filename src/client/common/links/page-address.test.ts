import { expect, test } from 'vitest'
import { readableAddress, shownAddress } from './page-address.ts'

test.each([
  ['https://a.test/', 'a.test', 'a.test'],
  ['https://a.test/a%20b/?q=a%20b#c', 'a.test/a b', 'a.test/a b/?q=a b'],
  ['https://a.test/%E2%80%AEb%C2%A0%C3%A9%25%00', 'a.test/%E2%80%AEb%C2%A0é%25%00', 'a.test/%E2%80%AEb%C2%A0é%25%00'],
  ['https://a.test/%E9/a%20b', 'a.test/%E9/a b', 'a.test/%E9/a b'],
  ['https://a.test/?next=https%3A%2F%2Fb.test%2Fa%20b%252F', 'a.test', 'a.test?next=https%3A%2F%2Fb.test%2Fa b%252F'],
  ['https://a.test/b/', 'a.test/b', 'a.test/b'],
  ['https://a.test:8080/%2F%E9', 'a.test:8080/%2F%E9', 'a.test:8080/%2F%E9'],
  ['no address', 'no address', 'no address'],
])('%s is written for people', (address, readable, shown) => {
  expect([readableAddress(address), shownAddress(address)]).toEqual([readable, shown])
})
