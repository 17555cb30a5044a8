/*
 * Checks how a leading `~` expands under POSIX and Windows homes, roots and an unknown home.
 */
import { expect, test } from 'vitest'
import { expandHomePath } from './expand-home-path.ts'

// A backslash after `~` counts as a separator only under a Windows home.
test.each([
  ['~', '/home/me/', '/home/me'],
  ['~/a//b', '/home/me', '/home/me/a/b'],
  ['~me/x', '/home/me', '~me/x'],
  ['~\\x', '/home/me', '~\\x'],
  ['~\\x/y', 'C:\\Users\\me\\', 'C:\\Users\\me\\x\\y'],
  ['~/x', 'C:/Users/me', 'C:/Users/me/x'],
  ['~', '/', '/'],
  ['~/x', '/', '/x'],
  ['~', 'D:\\', 'D:\\'],
  ['~/x', undefined, '~/x'],
  ['/x', '/home/me', '/x'],
])('%s under %s is %s', (path, home, expanded) => {
  expect(expandHomePath(path, home)).toBe(expanded)
})
