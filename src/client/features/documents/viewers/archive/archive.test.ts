/*
 * Checks how member paths become rows and how members are read from a zip's bytes, both without a
 * browser. Trees are compared as lines of text. Zips are written in memory and read back through
 * slices of the same bytes, in place of range requests.
 */
import { TextReader, Uint8ArrayWriter, ZipWriter } from '@zip.js/zip.js'
import { expect, test } from 'vitest'
import { archiveTree, archiveRows, type ArchiveFolder } from './archive-tree.ts'
import { readMembers } from './read-members.ts'

/**
 * Each file has size 10, so a folder's size must be ten times its file count.
 */
const treeOf = (...paths: string[]) => archiveTree(paths.map((filename) => ({ filename, uncompressedSize: 10 })))
/**
 * Writes a folder as its name, file count and size, a file as its name alone, with one space in
 * front for each level.
 */
const linesOf = (top: ArchiveFolder, ...open: string[]) =>
  archiveRows(top, new Set(open)).map(
    ({ depth, node }) => `${' '.repeat(depth)}${node.name}${node.kind === 'folder' ? `/ ${node.fileCount} ${node.size}` : ''}`,
  )

test('an archive is shown by its folders, without those that only contain another one', () => {
  // The doubled slash counts as one, and "/" has no name left and is dropped. That leaves
  // `project` alone at the top, so it is skipped.
  const top = treeOf('project/file10', 'project/file2', 'project/src/b/x', 'project//src/a', 'project/docs/y', '/')
  expect(top.path).toBe('project/')
  expect(linesOf(top, 'project/src/')).toEqual(['docs/ 1 10', 'src/ 2 20', ' b/ 1 10', ' a', 'file2', 'file10'])
  // In the second tree `two` lies beside `a`, so the archive itself stays the top.
  expect([treeOf('a/b/c/one.txt').path, treeOf('a/one', 'two').path]).toEqual(['a/b/c/', ''])
})

test('endlessly nested folders can still be browsed', () => {
  const deep = 'a/'.repeat(30_000)
  // Without the file `top` beside it, the whole chain would be skipped as folders that hold only
  // another one.
  const top = treeOf('top', `${deep}one`, `${deep}two`)
  expect([top.fileCount, linesOf(top)]).toEqual([3, ['a/ 2 20', 'top']])
})

/**
 * `before` shifts the zip away from the offsets written in it, and the closing note keeps its end
 * record from being the very last bytes.
 */
async function zipOf(names: readonly string[], { before = '', zip64 = false } = {}) {
  const writer = new ZipWriter(new Uint8ArrayWriter(), { level: 0, zip64 })
  for (const name of names) await writer.add(name, name.endsWith('/') ? undefined : new TextReader(name), { directory: name.endsWith('/') })
  const bytes = Buffer.concat([Buffer.from(before), await writer.close(new TextEncoder().encode('a note at the end'))])
  return { bytes, list: () => readMembers(bytes.length, async (start, end) => bytes.subarray(start, end)) }
}

test.each([
  ['as usual', {}],
  ['with the long fields of large archives', { zip64: true }],
  ['behind a program that unpacks it', { before: 'MZ program' }],
])('the files in a zip archive are listed %s', async (_name, options) => {
  // `empty/` isn't expected back, as only files are listed. Each file contains its own name:
  // `Straße/ü.txt` has 12 characters but 14 bytes, since ß and ü take two each.
  const { list } = await zipOf(['empty/', 'Straße/ü.txt', 'b'], options)
  expect(await list()).toEqual({
    isCut: false,
    members: [
      { filename: 'Straße/ü.txt', uncompressedSize: 14 },
      { filename: 'b', uncompressedSize: 1 },
    ],
  })
})

test('files that are not zip archives, or are incomplete, are refused', async () => {
  const { bytes } = await zipOf(['a', 'b'])
  const read = (whole: Uint8Array) => readMembers(whole.length, async (start, end) => whole.subarray(start, end))
  // The first 60 bytes lack the end record. The last 60 include it, but it names a list longer
  // than what is left in front of it.
  await expect(read(bytes.subarray(0, 60))).rejects.toThrow('isn’t a zip')
  await expect(read(bytes.subarray(bytes.length - 60))).rejects.toThrow('damaged')
  await expect(read(new Uint8Array())).rejects.toThrow('isn’t a zip')
})
