/*
 * Checks which paths count as guarded for the home folder `/Users/ann`: folder names must match in
 * full, a bare `/Volumes/` doesn't count, and on Linux nothing does.
 */
import { expect, test } from 'vitest'
import { macosAsksFirst } from './macos-asks-first.ts'

test.each([
  ['~/Documents/plans', 'mac', true],
  ['/Users/ann/Library/Mobile Documents', 'mac', true],
  ['/Volumes/Backup/a', 'mac', true],
  ['/Volumes/', 'mac', false],
  ['/Users/ann/Music', 'mac', false],
  ['/Users/ann/Documents-old', 'mac', false],
  ['~/Documents', 'linux', false],
] as const)('reading %s on %s makes the system ask the person first: %s', (path, os, asks) => {
  expect(macosAsksFirst(path, { home: '/Users/ann', os })).toBe(asks)
})
