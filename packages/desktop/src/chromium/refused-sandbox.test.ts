import { closedUserNamespaces } from '@tesselwick/shared/processes/user-namespaces.ts'
import { expect, test } from 'vitest'
import { howToAllow } from './refused-sandbox.ts'

const APT = 'sudo apt-get install chromium-sandbox'
const settings = (given: Record<string, string>) => closedUserNamespaces((file) => given[file] ?? '')

test.each([
  ['Debian’s own browser', '/usr/lib/chromium/chromium', APT, {}, APT],
  [
    'a distribution that restricts them',
    '/opt/chrome',
    APT,
    { '/proc/sys/kernel/apparmor_restrict_unprivileged_userns': '1\n' },
    'sudo sysctl -w kernel.apparmor_restrict_unprivileged_userns=0',
  ],
  [
    'a computer that has none',
    '/usr/bin/chromium',
    undefined,
    { '/proc/sys/user/max_user_namespaces': '0\n' },
    'sudo sysctl -w user.max_user_namespaces=10000',
  ],
  ['a container', '/usr/bin/chromium', undefined, { '/proc/sys/user/max_user_namespaces': '96351\n' }, 'container'],
])('%s: how its sandbox is allowed', (_name, browser, command, given, way) => {
  expect(howToAllow(browser, command, settings(given))).toContain(way)
})
