import { expect, test } from 'vitest'
import { thisComputer } from './locate.ts'
import { howToAllow } from './launch.ts'

const RESTRICTED = { '/proc/sys/kernel/apparmor_restrict_unprivileged_userns': '1\n' }
const OPEN = ` ${process.execPath} flags=(unconfined) { userns, }`

test.each<[string, string, Record<string, string>, string]>([
  ['Debian’s own browser', '/usr/lib/chromium/chromium', { '/etc/os-release': 'ID=debian\n' }, 'apt-get install chromium-sandbox'],
  ['another one on Debian', '/opt/chrome', { '/etc/os-release': 'ID=debian\n', ...RESTRICTED }, OPEN],
  ['a relative of Debian', '/usr/bin/chromium', { '/etc/os-release': 'ID=linuxmint\nID_LIKE=debian\n', ...RESTRICTED }, OPEN],
  ['a computer without any', '/opt/chrome', { '/proc/sys/user/max_user_namespaces': '0\n' }, 'user.max_user_namespaces=10000'],
  ['a container', '/opt/chrome', { '/proc/sys/user/max_user_namespaces': '96351\n' }, 'container'],
])('%s: how its sandbox is allowed', (_name, browser, files, way) => {
  expect(howToAllow(browser, { ...thisComputer(), read: (file) => files[file] ?? '' })).toContain(way)
})
