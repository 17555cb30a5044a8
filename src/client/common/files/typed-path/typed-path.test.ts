import { workedMs } from '@tesselwick/shared/growth.fixture.ts'
import { expect, test } from 'vitest'
import { findPaths, pathToQuote, splitPaths, readsAsFolder } from './paths-in-text.ts'
import { typedPathOf } from './typed-path.ts'

const found = (line: string, platform = 'linux') =>
  findPaths(line, platform).map(({ from, quoted, to }) => (quoted ? `"${line.slice(from, to)}"` : line.slice(from, to)))

test.each([
  ['see /home/ann/notes.md, then go', ['/home/ann/notes.md']],
  ['in (/usr/lib) and ~/Desktop.', ['/usr/lib', '~/Desktop']],
  ['open /home/ann/My files/a b.txt now', ['/home/ann/My files/a b.txt']],
  ['open "/home/ann/My files" now', ['"/home/ann/My files"']],
  ['a " /home/ann" b', ['/home/ann']],
  ['/home/ann/My files/x', ['/home/ann/My files/x']],
  ['/ and ~ and ~/ and /report and 1/2 and https://x.test/a/b.md', []],
  ['/report write it to notes/a.md', []],
  ['/docs/plan.md and /docs/plan', ['/docs/plan.md and /docs/plan']],
])('the paths of %j', (line, paths) => {
  expect(found(line)).toEqual(paths)
})

test.each([
  ['see C:\\Users\\Ann\\a.txt.', ['C:\\Users\\Ann\\a.txt']],
  ['see /d/work/a.txt or /d or /d/work', ['/d/work/a.txt']],
  ['\\\\nas\\film\\a.mkv', ['\\\\nas\\film\\a.mkv']],
  ['see /home/ann/a.txt', []],
])('the paths of %j on Windows', (line, paths) => {
  expect(found(line, 'win32')).toEqual(paths)
})

test('a pasted path is only quoted if the next word would become part of it', () => {
  expect(pathToQuote('/home/ann/My files', 'linux')?.shown).toBe('/home/ann/My files')
  expect(['/home/ann/My files/a.txt', '/home/ann', 'My files', '/home/ann/a\n/b c'].map((text) => pathToQuote(text, 'linux'))).toEqual(
    Array(4).fill(undefined),
  )
})

test('arguments are parsed like the system parses them', () => {
  expect(typedPathOf('"/home/ann/a b/"', 'linux')).toEqual({
    typed: '"/home/ann/a b/"',
    written: '/home/ann/a b/',
    shown: '/home/ann/a b',
    alsoSearch: false,
  })
  expect(typedPathOf('/home/a\\ b', 'linux')?.written).toBe('/home/a b')
  expect(typedPathOf('file:///C:/a%20b', 'win32')?.written).toBe('C:\\a b')
  expect(typedPathOf('file:///~/a', 'linux')?.written).toBe('~/a')
  expect(typedPathOf('/notes/plan', 'darwin')?.alsoSearch).toBe(true)
})

test('a line is split into its paths and the text between them', () => {
  expect(splitPaths('a "/home/x y" b', 'linux').map(({ text }) => text)).toEqual(['a ', '/home/x y', ' b'])
})

test.each(['/a/b ', '"', '~/a ', '/home/a/b c', '(', '/', '/home/x/'])('a long line of %j is read quickly', (piece) => {
  const line = piece.repeat(8000 / piece.length)
  const timed = () => {
    const began = workedMs()
    findPaths(line, 'linux')
    return workedMs() - began
  }
  // The fastest of several runs, because a busy computer delays the others.
  expect(Math.min(...Array.from({ length: 5 }, timed))).toBeLessThan(100)
})

test('a path is drawn as a folder, unless its extension names a file', () => {
  const folders = ['~/Choir/Scores', '/srv/data/', 'C:\\Choir', '~/Choir/Tour 2027', '/opt/app-1.2']
  expect([...folders, '~/Choir/plan.md'].filter(readsAsFolder)).toEqual(folders)
})
