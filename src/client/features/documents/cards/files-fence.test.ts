/*
 * Pins which lines of a fence count as paths, and how the last line is held back while text is
 * still arriving.
 */
import { expect, test } from 'vitest'
import { filesIn, isDrawablePath } from './files-fence.ts'

test('a fence names files and folders, not plain words', () => {
  const lines = ['README', 'notes.md', 'out/notes', 'out/', 'photo.jpeg', 'x.abcdefghi', '../secret.txt']
  expect(lines.filter(isDrawablePath)).toEqual(['notes.md', 'out/notes', 'out/', 'photo.jpeg'])
})

test('while a reply arrives, its last line is shown as incomplete', () => {
  // `out/b.pn` passes as a path, but it isn't a media file yet, so it isn't even pending.
  expect(filesIn('out/a.png\nout/b.pn', true)).toEqual({ paths: ['out/a.png'] })
  expect(filesIn('out/a.png\nout/b.png', true)).toEqual({ paths: ['out/a.png'], pendingFilePath: 'out/b.png' })
  expect(filesIn('out/a.png\nout/b.png\nout/a.png', false)).toEqual({ paths: ['out/a.png', 'out/b.png'] })
})
