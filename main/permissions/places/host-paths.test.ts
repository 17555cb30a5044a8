/*
 * Checks path resolution against real links in a temporary folder, then the roots of disks, then
 * iCloud Drive with a made-up helper. Platform, system drive and helper are passed in, so the
 * Windows and Mac cases run on any system.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { canonicalizeThroughMissing, isClosedDiskRoot } from './host-paths.ts'
import { iCloudAppFolders, iCloudDrivePath, resolveICloudPath } from './icloud.ts'

test('a path is resolved to its real place, even if it does not exist yet', () => {
  // The temporary folder may itself lie behind a link, as on a Mac, and then no expected path
  // would match.
  const root = realpathSync(mkdtempSync(path.join(tmpdir(), 'host-paths-')))
  onTestFinished(() => rmSync(root, { recursive: true }))
  const at = (...names: string[]) => path.join(root, ...names)
  mkdirSync(at('real/in'), { recursive: true })
  writeFileSync(at('file'), '')
  symlinkSync('real', at('link'))
  symlinkSync('../other/new', at('real/dangling'))
  symlinkSync('circle', at('circle'))
  const found = ['link/in', 'link/a/b/c', 'link/dangling', 'link/dangling/x', 'file/x', 'circle'].map((name) =>
    canonicalizeThroughMissing(at(name)),
  )
  // A missing name is appended to the nearest real folder, and the dangling link leads on to its
  // missing target. The last two fail with something other than a missing entry, so they give
  // null.
  expect(found).toEqual([at('real/in'), at('real/a/b/c'), at('other/new'), at('other/new/x'), null, null])
})

test('whole disks that are never requested', () => {
  expect([isClosedDiskRoot('/', 'linux'), isClosedDiskRoot('/home', 'linux')]).toEqual([true, false])
  const onWindows = ['C:\\', 'c:', 'D:\\', 'C:\\Users', '\\\\server\\share\\'].map((folder) => isClosedDiskRoot(folder, 'win32', 'C:'))
  expect(onWindows).toEqual([true, true, false, false, true])
})

test('an app’s folder in iCloud Drive is read where it is, and a refusal is checked again', async () => {
  let runs = 0
  let access = 'refused'
  const run = async () => {
    runs++
    const stdout = JSON.stringify({ access, folders: [{ name: 'Notes', path: '/Containers/Notes/Documents' }] })
    return { code: 0, signal: null, stdout, stderr: '', timedOut: false, truncated: false }
  }
  const mac = { platform: 'darwin' as const, helper: '/helper', run }
  expect((await iCloudAppFolders(mac)).access).toBe('refused')
  access = 'granted'
  const asked = path.join(iCloudDrivePath(), 'Notes/a.md')
  expect(await resolveICloudPath(asked, async () => false, mac)).toBe('/Containers/Notes/Documents/a.md')
  expect(await resolveICloudPath(asked, async () => true, mac)).toBe(asked)
  await iCloudAppFolders(mac)
  // One run for the refusal, which isn't kept, and one for the grant. The item that is present
  // needs no helper, and the last call gets the held answer.
  expect(runs).toBe(2)
})
