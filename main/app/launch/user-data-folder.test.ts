/*
 * Checks where the app's data goes and what the app is called, for each platform and for
 * development runs, and when a start with sudo is refused. The platform, environment and home are
 * passed in, so the paths of all three systems can be checked on any of them.
 */
import { mkdtempSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { appNameOf, isRootInAnothersHome, userDataFolder } from './user-data-folder.ts'

// An empty `USER_DATA_DIR` counts as not set, so the second row still uses `XDG_CONFIG_HOME`.
test.each([
  ['linux', {}, '/home/ann', '/home/ann/.config/Tesselwick'],
  ['linux', { XDG_CONFIG_HOME: '/c', USER_DATA_DIR: '' }, '/home/ann', '/c/Tesselwick'],
  ['linux', { XDG_CONFIG_HOME: '/c', USER_DATA_DIR: '/d' }, '/home/ann', '/d'],
  ['darwin', {}, '/Users/ann', '/Users/ann/Library/Application Support/Tesselwick'],
  ['win32', { APPDATA: 'C:\\Roaming' }, 'C:\\Users\\ann', 'C:\\Roaming\\Tesselwick'],
] as const)('on %s with %j, the data is in its usual place', (platform, environment, home, folder) => {
  expect(userDataFolder({ platform, environment, home })).toBe(folder)
})

test('a development run has its own folder and name, next to the usual ones', () => {
  const run = (environment: Record<string, string>) => {
    const services = { platform: 'linux', environment, home: '/home/ann', isDevelopment: true } as const
    return [appNameOf(services), userDataFolder(services)]
  }
  expect(run({})).toEqual(['Tesselwick (Dev)', '/home/ann/.config/Tesselwick (Dev)'])
  expect(run({ DEV_USER_FOLDER_SUFFIX: 'b' })).toEqual(['Tesselwick (Dev (b))', '/home/ann/.config/Tesselwick (Dev (b))'])
  // A folder that was set explicitly removes the development mark from the name too, and the
  // suffix is ignored.
  expect(run({ DEV_USER_FOLDER_SUFFIX: 'b', USER_DATA_DIR: '/d' })).toEqual(['Tesselwick', '/d'])
})

test('root is warned about using the home of the person who called sudo', () => {
  const home = mkdtempSync(path.join(tmpdir(), 'home-'))
  // If root owns the new folder, its uid is 0 and 1000 stands in as the caller. The caller then
  // doesn't own the home, so the first case expects false through `isPersons`.
  const caller = String(statSync(home).uid || 1000)
  const isTold = (environment: Record<string, string>, account = 0) =>
    isRootInAnothersHome({ platform: 'linux', environment, home }, account)
  const isPersons = statSync(home).uid !== 0
  expect([
    isTold({ SUDO_UID: caller }),
    isTold({}),
    isTold({ SUDO_UID: caller, USER_DATA_DIR: '/d' }),
    isTold({ SUDO_UID: caller }, 1000),
  ]).toEqual([isPersons, false, false, false])
})
