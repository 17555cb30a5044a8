import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createHeldFiles, type ChangedFile } from './held-files.ts'

function openFolder() {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'held-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const write = (name: string, text: string) => {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    writeFileSync(path.join(folder, name), text)
  }
  const texts = (changed: ChangedFile[]) =>
    Object.fromEntries(changed.map(({ bytes, file }) => [path.relative(folder, file), Buffer.from(bytes).toString()]))
  return { folder, texts, write }
}

test('every command’s files are told as they were before it, also where two run at the same time', () => {
  const { folder, texts, write } = openFolder()
  write('a.txt', 'one')
  write('b/c.txt', 'other')
  write('gone.txt', 'gone')
  const files = createHeldFiles()
  files.hold(1, [folder])
  write('a.txt', 'two')
  files.hold(2, [folder, path.join(folder, 'b')])
  write('a.txt', 'six')
  rmSync(path.join(folder, 'gone.txt'))
  expect(texts(files.changed(1))).toEqual({ 'a.txt': 'one', 'gone.txt': 'gone' })
  expect(texts(files.changed(2))).toEqual({ 'a.txt': 'two', 'gone.txt': 'gone' })
  expect(files.changed(2)).toEqual([])
})

test('a program that sets back the time of what it wrote is found out', () => {
  const { folder, texts, write } = openFolder()
  write('a.txt', 'one')
  const { atime, mtime } = statSync(path.join(folder, 'a.txt'))
  const files = createHeldFiles()
  files.hold(1, [folder])
  write('a.txt', 'two')
  utimesSync(path.join(folder, 'a.txt'), atime, mtime)
  expect(texts(files.changed(1))).toEqual({ 'a.txt': 'one' })
  expect(readFileSync(path.join(folder, 'a.txt'), 'utf8')).toBe('two')
})

test('a disk that is too slow gives the files that were named', () => {
  const { folder, texts, write } = openFolder()
  write('named.txt', 'named')
  write('b/c.txt', 'other')
  let clock = 0
  const files = createHeldFiles(() => (clock += 400))
  files.hold(1, [path.join(folder, 'b'), path.join(folder, 'named.txt')])
  write('named.txt', 'x')
  write('b/c.txt', 'x')
  expect(texts(files.changed(1))).toEqual({ 'named.txt': 'named' })
})
