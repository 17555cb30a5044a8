import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { expect, test, vi } from 'vitest'
import { createEntry } from '../../guests/guest-entry.ts'
import type { GuestRecord } from '../../guests/registry.ts'
import { createCertificateExceptions } from './certificate-exceptions.ts'
import { guardGuestSecurity } from './guard-guest-security.ts'
import { createGuestCosts, darwinUsage, linuxUsage, windowsUsage } from './guest-cost.ts'
import { createSignInRequests } from './sign-in-requests.ts'

vi.mock('../../base/network/network.ts', () => ({
  proxyLogin: (address: string) => (address.includes('known.test') ? { user: 'ann', password: 'pa$s' } : undefined),
}))

const page = (id: string) =>
  ({ contents: { targetId: id, processId: async () => id.length }, entry: createEntry(`tab-${id}`) }) as unknown as GuestRecord

function guard() {
  const changed = vi.fn<() => void>()
  const security = { exceptions: createCertificateExceptions(changed), signIns: createSignInRequests(changed) }
  const session = createMemoryDesktop().capabilities.partitions.open('pages')
  const records = new Map(['a', 'b'].map((id) => [id, page(id)]))
  guardGuestSecurity(session, security, records)
  const leaving = new AbortController()
  const ask = (id: string, isProxy = false, address = 'https://site.test/x') =>
    session.credentialsFor({
      address,
      guest: { targetId: id } as Guest,
      isProxy,
      origin: isProxy ? 'http://proxy.test:8080' : 'https://site.test',
      realm: 'Staff',
      signal: leaving.signal,
    })
  const trust = (id: string, address: string, fingerprint: string, isMainFrame = true) =>
    session.isTrusted({ address, error: 'x', fingerprint, guest: { targetId: id } as Guest, isMainFrame })
  return { ...security, ask, changed, leaving, trust }
}

test('a page gets the person’s password once, and its pending sign-ins end when it navigates', async () => {
  const { ask, leaving, signIns } = guard()
  const [first, second, proxy] = [ask('a'), ask('a'), ask('b', true)]
  await vi.waitFor(() => expect(signIns.list()).toHaveLength(3))
  expect(signIns.list()[0]).toEqual({ id: '1', targetId: 'tab-a', proxy: false, realm: 'Staff', site: 'site.test', trustworthy: true })
  expect(signIns.list()[2]).toMatchObject({ proxy: true, site: 'proxy.test:8080', trustworthy: false })
  const credentials = { user: 'ada', password: 'secret' }
  expect([signIns.answer('1', credentials), signIns.answer('1', credentials), signIns.answer('3', null)]).toEqual([true, false, true])
  expect([await first, await proxy]).toEqual([credentials, undefined])
  leaving.abort()
  expect([await second, signIns.list()]).toEqual([undefined, []])
})

test('a proxy gets the login from this computer’s settings, and the person is asked only if it is refused', async () => {
  const { ask, signIns } = guard()
  expect(await ask('a', true, 'https://known.test/')).toEqual({ user: 'ann', password: 'pa$s' })
  const refused = ask('a', true, 'https://known.test/')
  await vi.waitFor(() => expect(signIns.list()).toMatchObject([{ proxy: true, site: 'proxy.test:8080' }]))
  signIns.answer('1', null)
  expect(await refused).toBeUndefined()
  // A site never gets it.
  void ask('a', false, 'https://known.test/')
  await vi.waitFor(() => expect(signIns.list()).toMatchObject([{ proxy: false }]))
})

test('"Continue" only trusts the certificate that was refused last', async () => {
  const { changed, exceptions, trust } = guard()
  const [site, other] = ['https://site.test:8443/a', 'https://other.test/']
  expect(await trust('a', site, 'one')).toBe(false)
  expect(await trust('a', 'https://pictures.test/', 'two', false)).toBe(false)
  expect(exceptions.allowRefused('a', 'https://pictures.test/')).toBe(false)
  expect(exceptions.allowRefused('b', site)).toBe(false)
  expect(await trust('a', other, 'three')).toBe(false)
  expect(exceptions.allowRefused('a', site)).toBe(false)
  expect(exceptions.allowRefused('a', other)).toBe(true)
  expect(await Promise.all([trust('b', `${other}x`, 'three'), trust('a', other, 'four', false), trust('a', site, 'one')])).toEqual([
    true,
    false,
    false,
  ])
  expect(exceptions.allowRefused('a', site)).toBe(true)
  expect([exceptions.hosts(), changed.mock.calls.length]).toEqual([['other.test', 'site.test:8443'], 2])
})

test('pages drawn by the same process share its costs', async () => {
  let now = 0
  const usage = [
    { cpuSeconds: 10, memoryBytes: 5 },
    { cpuSeconds: 15, memoryBytes: 7 },
  ]
  const read = vi.fn<() => Promise<Map<number, (typeof usage)[0]>>>(async () => new Map([[1, usage.shift()!]]))
  const { guestCost } = createGuestCosts({ guests: { records: () => [page('a'), page('b'), page('cc')] }, now: () => now, read })
  expect(await guestCost('tab-a')).toEqual({ cpuPercent: 0, memoryBytes: 5, sharedWith: ['tab-b'] })
  now = 10_000
  expect(await Promise.all(['tab-b', 'tab-cc', 'gone'].map(guestCost))).toEqual([
    { cpuPercent: 50, memoryBytes: 7, sharedWith: ['tab-a'] },
    undefined,
    undefined,
  ])
  expect(read).toHaveBeenCalledTimes(2)
})

test('each system reports the time and memory of a process in its own way', () => {
  const stat = `7 (a (b) c) S 1 7 7 0 -1 4194560 1 0 0 0 250 50 0 0 20 0 1 0 99 8192 3 ${'0 '.repeat(20)}`
  expect(linuxUsage(stat)).toEqual({ cpuSeconds: 3, memoryBytes: 12_288 })
  expect(darwinUsage('  12   1:02.50  20\n 13 1:00:00.00 1\n')).toEqual(
    new Map([
      [12, { cpuSeconds: 62.5, memoryBytes: 20_480 }],
      [13, { cpuSeconds: 3600, memoryBytes: 1024 }],
    ]),
  )
  expect([windowsUsage('[{"Id":4,"CPU":null,"WorkingSet64":9}]').get(4), windowsUsage('').size]).toEqual([
    { cpuSeconds: 0, memoryBytes: 9 },
    0,
  ])
})
