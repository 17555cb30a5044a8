/*
 * Runs the opening and copying calls on real files in a fresh temporary folder, with one subfolder
 * that `judge` refuses. Both tests open a file, then rename another one over its name, and expect
 * the open file to keep its first content. Where a path is used again instead, the result depends
 * on the platform.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, renameSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { copyToNewFile } from './copy-file.ts'
import { atPlace, atPlaceWithin } from './held-folder.ts'
import { openAgain, openFileAt, openJudged } from './judged-file.ts'
import { withCode } from './own-file.ts'

let folder: string
const at = (...names: string[]) => path.join(folder, ...names)
beforeEach(() => {
  // Resolved because the system's temporary folder may itself lie behind a link, while `judge`
  // compares real paths by their beginning.
  folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'judged-')))
  mkdirSync(at('closed'))
  writeFileSync(at('closed/key'), 'secret')
  writeFileSync(at('notes'), 'own')
  return () => rmSync(folder, { recursive: true })
})
const judge = (real: string) => {
  if (real.startsWith(at('closed'))) throw withCode('EACCES', `${real} is closed`)
}

test('a file is judged by where it really lies, and stays what it was while it is open', async () => {
  symlinkSync(at('closed'), at('link'))
  symlinkSync(at('notes'), at('other'))
  await expect(openJudged(at('link/key'), { judge })).rejects.toThrow(`${at('closed/key')} is closed`)
  await expect(openJudged(at('other'), { judge, follow: false })).rejects.toThrow('ELOOP')
  // This judge allows everything, so the refusal comes from the path being a folder.
  await expect(openJudged(at('closed'), { judge: () => {} })).rejects.toThrow('EISDIR')

  await using file = await openJudged(at('other'), { judge })
  expect([file.real, file.stats.size]).toEqual([at('notes'), 3])
  // The name now leads to the 6 bytes of `secret`, while the handle still has the 3 bytes of
  // `own`.
  renameSync(at('closed/key'), at('notes'))
  expect(await file.handle.readFile('utf8')).toBe('own')
  // Other systems know an open file only by its path.
  expect(readFileSync(file.at, 'utf8')).toBe(process.platform === 'linux' ? 'own' : 'secret')
  await using again = await openAgain(file.at)
  expect(again.stats.size).toBe(process.platform === 'linux' ? 3 : 6)
  await expect(openAgain(at('other'))).rejects.toThrow('ELOOP')
})

test('a copy is of the file that was judged, whatever takes its name', async () => {
  // Taken before the rename, after which the name has the other file's time.
  const time = statSync(at('notes')).mtimeMs
  await using file = await atPlace(at('notes'), { follow: false, judge }, openFileAt)
  renameSync(at('closed/key'), at('notes'))
  await atPlaceWithin(folder, at('copies/notes'), (to) => copyToNewFile(file, to, { keepTime: true }), { make: true })
  expect([readFileSync(at('copies/notes'), 'utf8'), statSync(at('copies/notes')).mtimeMs]).toEqual(['own', time])
  // The copy made above already has this name, and a new file never replaces one.
  await expect(atPlaceWithin(folder, at('copies/notes'), (to) => copyToNewFile(file, to))).rejects.toThrow('EEXIST')
})
