/*
 * Runs the large-file holder against real 40 MB files in a temporary folder, while the free space
 * it sees is a number the tests set. Each test holds files, then overwrites, replaces or removes
 * them as a command would, and reads one letter back through `find`. Results depend on whether the
 * disk can clone, so some expectations allow for both cases.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { seenAt } from './held-files.ts'
import { createLargeFiles } from './large-files.ts'

const GIGABYTE = 1024 ** 3

function openFolder(free = 100 * GIGABYTE) {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'large-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  // The holder asks for `disk.free` anew each time, so a test can shrink the disk after files are
  // held.
  const disk = { free }
  const files = createLargeFiles(() => disk.free)
  const copies = path.join(folder, 'copies')
  mkdirSync(copies)
  const at = (name: string) => path.join(folder, name)
  // Two files of this size fit into the 104,857,600 bytes copied ahead; a third would make
  // 120,000,000.
  const write = (name: string, letter: string, size = 40_000_000) => writeFileSync(at(name), Buffer.alloc(size, letter))
  const hold = (name: string, isNamed = false) => files.hold(at(name), seenAt(at(name))!, { folder: copies, isLate: () => false, isNamed })!
  const letters = (held: { find: () => string | undefined }) => {
    const place = held.find()
    return place && readFileSync(place, 'latin1').slice(0, 1)
  }
  return { at, disk, files, hold, letters, write }
}

test.runIf(process.platform === 'linux')(
  'a few large files come back however they are changed, and the rest if they are replaced or removed',
  () => {
    const { at, hold, letters, write } = openFolder()
    const names = ['a', 'b', 'c', 'd']
    for (const name of names) write(name, name)
    const held = names.map((name) => hold(name))
    // Writing in place keeps the inode, so `c`, held only by its open descriptor without clones,
    // is lost, while `a` has its copy.
    for (const name of ['a', 'c']) write(name, 'x')
    rmSync(at('b'))
    write('new', 'x')
    renameSync(at('new'), at('d'))
    const clones = letters(held[2]) === 'c'
    expect(held.map(letters)).toEqual(['a', 'b', clones ? 'c' : undefined, 'd'])
  },
)

test('a large file that a program keeps writing to is copied once, and all copies go when the reply ends', () => {
  const { files, hold, letters, write } = openFolder()
  write('shop.db', '1')
  const first = hold('shop.db')
  write('shop.db', '2')
  // The id is already in `copied`, so without clones this hold only keeps the file open, and the
  // next write ends it.
  const second = hold('shop.db')
  write('shop.db', '3')
  const place = first.find()!
  expect([letters(first), second.find() === undefined || letters(second) === '2']).toEqual(['1', true])
  for (const held of [first, second]) held.letGo()
  expect(existsSync(place)).toBe(true)
  files.rest()
  expect(existsSync(place)).toBe(false)
})

test('held files never take more than half of what is free, nor the last of it, and named ones stay longest', () => {
  const { at, disk, files, hold, letters, write } = openFolder()
  const names = ['named', 'a', 'b']
  for (const name of names) write(name, name)
  const held = names.map((name) => hold(name, name === 'named'))
  // Without a name left, the originals no longer share the cost: every held file now counts with
  // its full size.
  for (const name of names) rmSync(at(name))
  files.makeRoom()
  expect(held.map(letters)).toEqual(['n', 'a', 'b'])
  disk.free = 2 * GIGABYTE - 1
  files.makeRoom()
  expect(held.map(letters)).toEqual([undefined, undefined, undefined])
})
