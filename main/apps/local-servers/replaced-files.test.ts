/*
 * Runs keepReplaced around calls that change real files in a temporary folder, then compares the
 * copies it reports with what is on disk. Each test sets the workspace config first, because a
 * trashItem in it decides whether a copy goes to the trash or stays beside the file. The record of
 * how servers left files lives in the module and outlasts a test, so separate temporary roots keep
 * the tests apart. Within a test the calls build on each other, and their order matters.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { trashIn } from '../../files/actions/trash/system-trash.fixture.ts'
import { keepReplaced } from './replaced-files.ts'

test('what a server replaces in the person’s folders goes to the trash, except what it wrote itself', async () => {
  const root = mkdtempSync(path.join(tmpdir(), 'replaced-'))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  const [documents, other, trash] = ['Documents', 'Other', 'Trash'].map((name) => path.join(root, name))
  for (const folder of [documents, other]) mkdirSync(folder)
  setWorkspaceConfig({ trashItem: trashIn(trash) } as unknown as WorkspaceConfig)
  const letter = path.join(documents, 'letter.txt')
  const secret = path.join(other, 'secret.txt')
  writeFileSync(letter, 'My letter')
  writeFileSync(secret, 'My secret')
  symlinkSync(secret, path.join(documents, 'link.txt'))
  // The path sits inside nested arguments, since texts are collected at any depth. A bare name is
  // resolved by hand here, as keepReplaced only does so for its own reading.
  const write = (file: string, text: string, isKept = false) =>
    keepReplaced({ serverArgs: [`--dir=${documents}`], callArgs: { edits: [{ path: file }] }, isKept: () => isKept }, async () => {
      writeFileSync(file === 'letter.txt' ? letter : file, text)
      return text
    })
  const trashed = () => (existsSync(trash) ? readdirSync(trash, { recursive: true }).map(String) : [])

  expect(await write(letter, 'First')).toEqual({ answer: 'First', kept: [{ file: letter, copy: 'letter-2.txt', isTrashed: true }] })
  const copy = trashed().find((name) => path.basename(name) === 'letter-2.txt')
  expect(readFileSync(path.join(trash, copy ?? ''), 'utf8')).toBe('My letter')
  // The person can restore it from there to where the file is.
  const note = trashed().find((name) => name.endsWith('letter-2.txt.trashinfo'))
  expect(readFileSync(path.join(trash, note ?? ''), 'utf8')).toContain(`Path=${documents}/letter-2.txt`)
  expect(readdirSync(documents)).toEqual(['letter.txt', 'link.txt'])
  // The first call recorded the file's inode, modification time and size. They still match, so
  // this content counts as the server's own.
  expect((await write(letter, 'Second')).kept).toEqual([])

  // An edit from outside a call changes that stamp, so the file would be kept again if isKept
  // didn't claim it.
  writeFileSync(letter, 'My second letter')
  expect((await write(letter, 'Third', true)).kept).toEqual([])
  writeFileSync(letter, 'My third letter')
  expect((await write('letter.txt', 'Fourth')).kept).toHaveLength(1)
  // The server may not have more copied than it can reach itself.
  expect((await write(path.join(documents, 'link.txt'), 'Changed')).kept).toEqual([])
  expect((await write(secret, 'Changed again')).kept).toEqual([])
})

test('a private file’s copy stays private, a file is copied once however it is named, and a moved one isn’t', async () => {
  const root = mkdtempSync(path.join(tmpdir(), 'replaced-'))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  // Without a trash, the copy is beside the file.
  setWorkspaceConfig({} as unknown as WorkspaceConfig)
  const [diary, moved] = ['diary.txt', 'moved.txt'].map((name) => path.join(root, name))
  writeFileSync(diary, 'Mine', { mode: 0o600 })
  const run = (callArgs: object, call: () => void) =>
    keepReplaced({ serverArgs: [root], callArgs, isKept: () => false }, async () => call())

  // Both texts lead to one real path, which is held once, so a single copy results.
  const { kept } = await run({ path: diary, also: 'diary.txt' }, () => writeFileSync(diary, 'Changed'))
  expect(kept).toMatchObject([{ copy: 'diary-2.txt', isTrashed: false }])
  expect(statSync(path.join(root, 'diary-2.txt')).mode & 0o777).toBe(0o600)

  const before = path.join(root, 'diary-2.txt')
  // The destination is among the arguments, so the old stamp is found there after the rename and
  // nothing counts as replaced.
  expect((await run({ source: before, destination: moved }, () => renameSync(before, moved))).kept).toEqual([])
  expect(readdirSync(root).toSorted()).toEqual(['diary.txt', 'moved.txt'])
})

test('of many files that a call names, those that it changes are kept', async () => {
  const root = mkdtempSync(path.join(tmpdir(), 'replaced-'))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  setWorkspaceConfig({} as unknown as WorkspaceConfig)
  const files = Array.from({ length: 50 }, (_, index) => path.join(root, `${index}.txt`))
  for (const file of files) writeFileSync(file, 'Mine')
  // The 50 files exceed the limit of 20, which applies to copies made and not to files read. Texts
  // are taken from the end, so the first file is read last; trying both ends shows that position
  // doesn't matter.
  for (const changed of [files[0], files[49]]) {
    const { kept } = await keepReplaced({ serverArgs: [root], callArgs: { files }, isKept: () => false }, async () =>
      writeFileSync(changed, 'Changed'),
    )
    expect(kept).toMatchObject([{ file: changed }])
  }
})
