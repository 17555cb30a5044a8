import { expect, test } from 'vitest'
import { userDataFolder } from './user-data-folder.ts'

test.each([
  ['linux', {}, '/home/ann', '/home/ann/.config/Tesselwick'],
  ['linux', { XDG_CONFIG_HOME: '/c', USER_DATA_DIR: '' }, '/home/ann', '/c/Tesselwick'],
  ['linux', { XDG_CONFIG_HOME: '/c', USER_DATA_DIR: '/d' }, '/home/ann', '/d'],
  ['darwin', {}, '/Users/ann', '/Users/ann/Library/Application Support/Tesselwick'],
  ['win32', { APPDATA: 'C:\\Roaming' }, 'C:\\Users\\ann', 'C:\\Roaming\\Tesselwick'],
] as const)('on %s with %j the data lies in its usual place', (platform, environment, home, folder) => {
  expect(userDataFolder({ platform, environment, home })).toBe(folder)
})
