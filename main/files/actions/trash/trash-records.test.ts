/*
 * Checks how trash records are read and where a trashed thing is looked for on Linux, Windows and
 * the Mac. The platform is passed in as a value, so the rules of all three can be tested on one
 * computer. Records and disk numbers are made up in memory; only the last test searches real
 * files.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { fillFolder, temporaryFolder } from '../file-actions.fixture.ts'
import { identityOf } from '../../../base/files/identity.ts'
import { trashFoldersFor } from './trash-folders.ts'
import { recordOf, recycleBinInfo, trashedOf, trashInfo } from './trash-records.ts'
import { findTrashed } from './trashed.ts'

test('the records of Linux desktops say where a file was, even in the trash at the top of a disk', () => {
  const info = (text: string, trashed = '/home/ada/.local/share/Trash/files/a') => trashInfo(text, trashed)
  const whole = info('[Trash Info]\nPath=/home/ada/my%20plan.md\nDeletionDate=2026-03-04T05:06:07\n')
  expect(whole).toEqual({ from: '/home/ada/my plan.md', deletedAt: new Date(2026, 2, 4, 5, 6, 7).getTime() })
  // `%zz` is no valid escape, so the path stays as written. The first `Path=` line counts, and a
  // missing date becomes 0.
  expect(info('Path=/a%zz\nPath=/b')).toEqual({ from: '/a%zz', deletedAt: 0 })
  expect(info('DeletionDate=2026-03-04T05:06:07')).toBeUndefined()
  expect(info('Path=in/a', '/media/disk/.Trash-1000/files/a')?.from).toBe('/media/disk/in/a')
  expect(info('Path=in/a', '/media/disk/.Trash/1000/files/a')?.from).toBe('/media/disk/in/a')
})

test('the records of the Recycle Bin say the same', () => {
  const record = (version: bigint) => {
    const at = 'C:\\Users\\ada\\é.md\0'
    // The path starts at byte 24 in version 1 and at 28 in version 2, where its length takes up
    // the four bytes before it.
    const head = Buffer.alloc(version === 1n ? 24 : 28)
    head.writeBigInt64LE(version, 0)
    // Windows counts in steps of 100 nanoseconds from 1601, so the milliseconds are shifted to
    // that start and multiplied by 10,000. `recycleBinInfo` does the reverse.
    head.writeBigInt64LE((BigInt(Date.UTC(2026, 0, 2)) + 11_644_473_600_000n) * 10_000n, 16)
    if (version === 2n) head.writeInt32LE(at.length, 24)
    return Buffer.concat([head, Buffer.from(at, 'utf16le')])
  }
  const told = { from: 'C:\\Users\\ada\\é.md', deletedAt: Date.UTC(2026, 0, 2) }
  expect([recycleBinInfo(record(1n)), recycleBinInfo(record(2n)), recycleBinInfo(Buffer.from('short'))]).toEqual([told, told, undefined])
  const bin = 'C:\\$Recycle.Bin\\S-1\\'
  expect([recordOf(`${bin}$RAB.md`, 'win32'), trashedOf(`${bin}$IAB.md`, 'win32'), recordOf(`${bin}desktop.ini`, 'win32')]).toEqual([
    `${bin}$IAB.md`,
    `${bin}$RAB.md`,
    undefined,
  ])
})

test('each system’s trash is searched in its place on that disk', async () => {
  // The search climbs from `/media/disk/in` to `/media/disk` and stops there, because `/media` is
  // on disk 1.
  const disks: Record<string, number> = {
    '/home/ada': 1,
    '/home/ada/.local/share': 1,
    '/': 1,
    '/media': 1,
    '/media/disk': 2,
    '/media/disk/in': 2,
  }
  const diskOf = async (at: string) => disks[at]
  const asked = { home: '/home/ada', environment: {}, userId: 1000, diskOf, platform: 'linux' } as const
  const own = '/home/ada/.local/share/Trash/files'
  expect(await trashFoldersFor({ ...asked, from: '/home/ada/a', identity: { dev: 1, ino: '1' } })).toEqual([own])
  const other = { from: '/media/disk/in/a', identity: { dev: 2, ino: '1' } }
  expect(await trashFoldersFor({ ...asked, ...other })).toEqual([own, '/media/disk/.Trash/1000/files', '/media/disk/.Trash-1000/files'])
  const onMac = await trashFoldersFor({ ...asked, ...other, platform: 'darwin' })
  // Only the first two are compared, as the rest depends on what this computer has in `/Volumes`.
  expect(onMac.slice(0, 2)).toEqual(['/home/ada/.Trash', '/home/ada/Library/Mobile Documents/.Trash'])
})

test('on a Mac, a file is found in the trash by its new name there', async () => {
  const home = temporaryFolder()
  const at = fillFolder(home, '.Trash/other.md', '.Trash/plan 10.41.22.md')
  mkdirSync(at('Documents'))
  writeFileSync(at('.Trash/plan.md'), 'an older one')
  // Both `plan` files fit the name, so only the identity tells the newer one from `plan.md`.
  const identity = (await identityOf(at('.Trash/plan 10.41.22.md')))!
  const asked = { from: path.join(home, 'Documents/plan.md'), identity, home, environment: {}, userId: 501, platform: 'darwin' } as const
  expect(await findTrashed(asked)).toBe(at('.Trash/plan 10.41.22.md'))
})
