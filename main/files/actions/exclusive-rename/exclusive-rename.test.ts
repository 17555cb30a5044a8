/*
 * Renames a file, a folder and a link in two ways: with the system's rename in one step, and with
 * one that always answers false, so that the slower ways have to do it. Both must refuse taken
 * names and report the same error codes.
 */
import {
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createExclusiveRename } from './exclusive-rename.ts'
import { createRenameAtOnce } from './rename-at-once.ts'

const WAYS = {
  'in one step': createRenameAtOnce(),
  'by what every disk can do': async () => false,
}

function folderIn(parent = tmpdir()) {
  const folder = mkdtempSync(path.join(parent, 'rename-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return (name: string) => path.join(folder, name)
}

test.each(Object.entries(WAYS))('%s: a file can take a free name, but never replaces another', async (_, renameAtOnce) => {
  const at = folderIn()
  const rename = createExclusiveRename({ renameAtOnce })
  writeFileSync(at('file'), 'mine')
  mkdirSync(at('folder/in'), { recursive: true })
  symlinkSync('file', at('link'))
  mkdirSync(at('empty'))
  writeFileSync(at('other'), 'other')
  // Another name of the same file, different only in case. Both names are listed in the folder, so
  // it counts as taken and not as another spelling.
  linkSync(at('file'), at('FILE'))
  // The inode numbers show later that the things themselves were moved, not copied.
  const numbers = ['file', 'folder', 'link'].map((name) => lstatSync(at(name)).ino)
  for (const name of ['file', 'folder', 'link'])
    for (const taken of ['empty', 'other', 'FILE']) await expect(rename(at(name), at(taken))).rejects.toMatchObject({ code: 'EEXIST' })
  expect([readFileSync(at('other'), 'utf8'), lstatSync(at('empty')).isDirectory()]).toEqual(['other', true])

  for (const name of ['file', 'folder', 'link']) await rename(at(name), at(`${name} é`))
  expect(['file', 'folder', 'link'].map((name) => [lstatSync(at(`${name} é`)).ino, existsSync(at(name))])).toEqual(
    numbers.map((number) => [number, false]),
  )
  expect(readlinkSync(at('link é'))).toBe('file')
  await expect(rename(at('gone'), at('new'))).rejects.toMatchObject({ code: 'ENOENT' })
  if (!existsSync('/dev/shm')) return
  const elsewhere = folderIn('/dev/shm')
  for (const name of ['file é', 'folder é', 'link é'])
    await expect(rename(at(name), elsewhere(name))).rejects.toMatchObject({ code: 'EXDEV' })
  // The empty folder that reserves the name has to be removed again when the rename fails.
  expect(existsSync(elsewhere('folder é'))).toBe(false)
})
