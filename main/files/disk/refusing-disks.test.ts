/*
 * Checks how a folder leads to the name of its disk. The macOS and Windows cases hand in the drive
 * list, so the answer depends on paths alone. The Linux case mounts a real tmpfs, because there
 * the name comes from comparing device numbers.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { nameOfDisk } from './refusing-disks.ts'

test('a disk has the name that the system’s file manager shows', async () => {
  const macDrives = [
    { name: 'Macintosh HD', path: '/' },
    { name: 'Stick', path: '/Volumes/Stick' },
  ]
  const mac = { platform: 'darwin' as const, drives: async () => macDrives }
  expect(await nameOfDisk('/Users/ana/Tesselwick', mac)).toBe('Macintosh HD')
  // The drive at `/` holds this folder too. The longest path wins, 14 characters against 1.
  expect(await nameOfDisk('/Volumes/Stick/Tesselwick', mac)).toBe('Stick')
  const windows = { platform: 'win32' as const, drives: async () => [{ name: 'Data (D:)', path: 'D:\\' }] }
  expect(await nameOfDisk('D:\\Tesselwick', windows)).toBe('Data (D:)')
})

test('on Linux, a disk is called like the folder in which it appears', { tags: 'as-root' }, async () => {
  const mounted = path.join(mkdtempSync(path.join(tmpdir(), 'disk-')), 'Music')
  mkdirSync(mounted)
  execFileSync('mount', ['-t', 'tmpfs', 'none', mounted])
  onTestFinished(() => void execFileSync('umount', ['-l', mounted]))
  // Made after mounting, so it lies on the tmpfs: the climb passes it and stops at `Music`, whose
  // parent has another device number.
  mkdirSync(path.join(mounted, 'Workspace'))
  expect(await nameOfDisk(path.join(mounted, 'Workspace'), { platform: 'linux', drives: async () => [] })).toBe('Music')
})
