import { expect, test, vi } from 'vitest'
import { createPartitionRules } from './partition-rules.ts'
import type { Guest } from './types/guests.ts'
import type { GuestRequest } from './types/partitions.ts'

const request = (address: string, kind: GuestRequest['kind'] = 'script'): GuestRequest => ({
  guest: {} as Guest,
  address,
  method: 'GET',
  kind,
  headers: [{ name: 'a', value: '1' }],
})

test('the first rule with an answer counts, a failing rule refuses, and files are only for pages that were checked', async () => {
  const error = vi.fn<() => void>()
  const rules = createPartitionRules({ error })
  const { beforeRequest } = rules.handlers
  expect(await rules.verdictOn(request('https://a.test/'))).toBe('pass')
  expect(await rules.verdictOn(request('file:///a'))).toBe('block')
  const later = vi.fn<() => 'pass'>(() => 'pass')
  const stop = beforeRequest(({ address }) => (address.includes('moved') ? { redirect: 'https://b.test/' } : 'pass'), {
    schemes: ['https:'],
  })
  beforeRequest(later)
  expect(await rules.verdictOn(request('https://a.test/moved'))).toEqual({ redirect: 'https://b.test/' })
  expect(later).not.toHaveBeenCalled()
  stop()
  expect([await rules.verdictOn(request('https://a.test/moved')), await rules.verdictOn(request('file:///a'))]).toEqual(['pass', 'pass'])
  beforeRequest(() => Promise.reject(new Error('broken')), { kinds: ['image'] })
  expect([await rules.verdictOn(request('https://a.test/', 'image')), await rules.verdictOn(request('https://a.test/'))]).toEqual([
    'block',
    'pass',
  ])
  expect(error).toHaveBeenCalledOnce()
})

test('each rule for headers gets the result of the previous one, and repeated headers stay separate', () => {
  const rules = createPartitionRules({ error() {} })
  const policy = (value: string) => ({ name: 'content-security-policy', value })
  const answer = { status: 200, headers: [policy('one')] }
  expect(rules.headersToShow(request('https://a.test/'), answer)).toBeUndefined()
  rules.handlers.onHeaders((_request, { headers }) => [...headers, policy('two')])
  rules.handlers.onHeaders(() => undefined)
  rules.handlers.onHeaders((_request, { headers }) => [...headers, policy('three')], { kinds: ['script'] })
  expect(rules.headersToShow(request('https://a.test/'), answer)).toEqual(['one', 'two', 'three'].map(policy))
  expect(rules.headersToShow(request('https://a.test/', 'image'), answer)).toEqual(['one', 'two'].map(policy))
})
