import { execFileSync } from 'node:child_process'
import {
  closeSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  readdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { moveToLinuxTrash } from './linux-trash.ts'

function folderIn(parent = tmpdir()) {
  const folder = mkdtempSync(path.join(parent, 'trash-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}
const userId = process.getuid?.() ?? 0

test.runIf(process.platform === 'linux')(
  'files with the same name are next to each other in the trash, unchanged, with their original paths',
  async () => {
    const folder = folderIn()
    const place = { dataHome: path.join(folder, 'data'), userId }
    const files = ['one', 'two'].map((name) => path.join(folder, name, 'plan 100%.md'))
    for (const file of files) {
      mkdirSync(path.dirname(file))
      writeFileSync(file, file)
    }
    const { ino } = lstatSync(files[0])
    const [first, second] = [await moveToLinuxTrash(files[0], place), await moveToLinuxTrash(files[1], place)]
    expect([first, second].map((file) => path.basename(file))).toEqual(['plan 100%.md', 'plan 100%.2.md'])
    expect([lstatSync(first).ino, readFileSync(second, 'utf8')]).toEqual([ino, files[1]])
    const record = readFileSync(path.join(place.dataHome, 'Trash/info/plan 100%.2.md.trashinfo'), 'utf8')
    expect(record).toMatch(/^\[Trash Info\]\nPath=.*\/two\/plan%20100%25\.md\nDeletionDate=\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\n$/)

    // Like a folder that is held open while programs could replace it.
    writeFileSync(files[1], 'held')
    const held = openSync(path.dirname(files[1]), 'r')
    onTestFinished(() => closeSync(held))
    const third = await moveToLinuxTrash(`/proc/self/fd/${held}/plan 100%.md`, place)
    expect(readFileSync(path.join(place.dataHome, `Trash/info/${path.basename(third)}.trashinfo`), 'utf8')).toMatch(
      /Path=.*\/two\/plan%20100%25/,
    )
    rmSync(third)

    // Files in the trash without a record aren't overwritten, and a link is moved as a link.
    rmSync(path.join(place.dataHome, 'Trash/info/plan 100%.md.trashinfo'))
    symlinkSync('/nowhere', files[0])
    const link = await moveToLinuxTrash(files[0], place)
    expect([path.basename(link), lstatSync(link).isSymbolicLink(), readFileSync(first, 'utf8')]).toEqual(['plan 100%.4.md', true, files[0]])
  },
)

test.runIf(process.platform === 'linux' && userId !== 0)(
  'a trash that the account cannot use is reported, and nothing is moved',
  async () => {
    const folder = folderIn()
    const file = path.join(folder, 'a.txt')
    writeFileSync(file, '')
    const dataHome = path.join(folder, 'closed')
    mkdirSync(dataHome, { mode: 0o500 })
    await expect(moveToLinuxTrash(file, { dataHome, userId })).rejects.toThrow(`your trash, ${dataHome}/Trash, is closed to you`)
    expect(existsSync(file)).toBe(true)
  },
)

test.runIf(existsSync('/dev/shm'))('files on another disk go to the trash at its top, even through a link', async () => {
  const folder = folderIn('/dev/shm')
  writeFileSync(path.join(folder, 'a.txt'), 'a')
  const link = path.join(folderIn(), 'link')
  symlinkSync(folder, link)
  const landed = await moveToLinuxTrash(path.join(link, 'a.txt'), { dataHome: folderIn(), userId })
  const info = `/dev/shm/.Trash-${userId}/info/${path.basename(landed)}.trashinfo`
  onTestFinished(() => [landed, info].forEach((one) => rmSync(one, { force: true })))
  expect(path.dirname(landed)).toBe(`/dev/shm/.Trash-${userId}/files`)
  expect(readFileSync(info, 'utf8')).toContain(`Path=${path.basename(folder)}/a.txt\n`)
  expect(readdirSync(folder)).toEqual([])
})

test('on a full disk, a file that cannot be thrown away leaves no note in the trash', { tags: 'as-root' }, async () => {
  const disk = folderIn()
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=64k', 'none', disk])
  onTestFinished(() => void execFileSync('umount', ['-l', disk]))
  const dataHome = path.join(disk, 'data')
  for (const folder of ['files', 'info']) mkdirSync(path.join(dataHome, 'Trash', folder), { recursive: true })
  const file = path.join(disk, 'film')
  expect(() => writeFileSync(file, Buffer.alloc(100_000, 1))).toThrow('ENOSPC')
  await expect(moveToLinuxTrash(file, { dataHome, userId })).rejects.toThrow('the disk is full')
  expect([existsSync(file), readdirSync(path.join(dataHome, 'Trash/info'))]).toEqual([true, []])
})
