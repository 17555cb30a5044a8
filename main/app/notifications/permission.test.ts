import { expect, test } from 'vitest'
import type { NativeModule } from '../../base/mac/mac-pieces.ts'
import { createNotificationPermission } from './permission.ts'

const moduleWith = (status: string, answer: unknown) =>
  ({ notificationStatus: () => JSON.stringify({ status }), requestNotifications: async () => JSON.stringify(answer) }) as NativeModule
const permission = (given: Partial<Parameters<typeof createNotificationPermission>[0]>) =>
  createNotificationPermission({ environment: {}, mayBeScripted: true, module: undefined, ...given })

test('on a system that needs no permission, the app continues', async () => {
  const { notificationStatus, requestNotifications } = permission({})
  expect([await notificationStatus(), await requestNotifications()]).toEqual(['unsupported', { granted: false }])
})

test('macOS’s answer counts, even if it refuses without asking', async () => {
  expect(await permission({ module: moduleWith('provisional', {}) }).notificationStatus()).toBe('provisional')
  const blocked = moduleWith('denied', { granted: false, error: 'Managed by a profile' })
  expect(await permission({ module: blocked }).requestNotifications()).toEqual({ granted: false, error: 'Managed by a profile' })
  await expect(permission({ module: moduleWith('perhaps', {}) }).notificationStatus()).rejects.toThrow('Invalid')
})

test('the environment variable replaces macOS’s answer until macOS was asked, but not in released builds', async () => {
  const module = moduleWith('allowed', { granted: true })
  const environment = { TESSELWICK_NOTIFICATION_STATUS: 'not-asked' }
  const asking = permission({ environment, module })
  expect(await asking.notificationStatus()).toBe('not-asked')
  expect(await asking.requestNotifications()).toEqual({ granted: true })
  expect(await asking.notificationStatus()).toBe('allowed')

  const answering = permission({ environment: { ...environment, TESSELWICK_NOTIFICATION_ANSWER: 'denied' }, module })
  expect(await answering.requestNotifications()).toEqual({ granted: false })
  expect(await answering.notificationStatus()).toBe('denied')
  expect(await permission({ environment, mayBeScripted: false }).notificationStatus()).toBe('unsupported')
})
