/*
 * Checks the stack parser at three levels: single lines, whole stacks, and the decision whether a
 * file belongs to the app.
 */
import { expect, test } from 'vitest'
import { filenameIsInApp, parseStack, parseStackLine } from './parse-stack.ts'

// The function ends at the first " (", so the parentheses in `Program Files (x86)` stay in the
// path. The `data:` row is cut at 1024 characters, as `parseStack` does, and so lacks its position
// and closing parenthesis.
test.each([
  ['    at run (/app/main/a.ts:10:5)', { filename: '/app/main/a.ts', function: 'run', lineno: 10, colno: 5, inApp: true }],
  ['    at /app/main/a.ts:10', { filename: '/app/main/a.ts', function: '?', lineno: 10, inApp: true }],
  ['    at async file:///app/my%20file.ts:1:2', { filename: '/app/my file.ts', function: '?', lineno: 1, colno: 2, inApp: true }],
  [
    '    at new Foo (C:\\Program Files (x86)\\a.js:1:2)',
    { filename: 'C:\\Program Files (x86)\\a.js', function: 'new Foo', lineno: 1, colno: 2, inApp: true },
  ],
  [
    '    at Store.<anonymous> (file:///C:/app/a%.js:1:2)',
    { filename: 'C:/app/a%.js', function: 'Store.?', lineno: 1, colno: 2, inApp: true },
  ],
  ['    at Object.Module.load (/app/a.js:1:2)', { filename: '/app/a.js', function: 'Module.load', lineno: 1, colno: 2, inApp: true }],
  ['    at Array.map (native)', { function: 'Array.map', inApp: false }],
  ['    at process.emit (node:events:5:9)', { filename: 'node:events', function: 'process.emit', lineno: 5, colno: 9, inApp: false }],
  [
    '    at go (http://x.localhost:4710/a.js:3:4)',
    { filename: 'http://x.localhost:4710/a.js', function: 'go', lineno: 3, colno: 4, inApp: true },
  ],
  [`    at f (data:text/javascript;base64,${'A'.repeat(2000)}:1:1)`.slice(0, 1024), { filename: '<data:text/javascript>', function: 'f' }],
  ['/app/main/a.ts:10', { filename: '/app/main/a.ts:10' }],
  ['    at Promise.all (index 0)', undefined],
  ['Error: at the end', undefined],
])('%s', (line, frame) => {
  // `toEqual` ignores undefined properties, but an extra one with a value fails the row.
  expect(parseStackLine(line)).toEqual(frame)
})

test('the fifty frames closest to the error are kept, with the one that threw last', () => {
  // With the native call there are 61 frames. Parsing stops after `Array.map` and `f0` to `f48`,
  // and reversing puts `f48` first.
  const lines = Array.from({ length: 60 }, (_, i) => `    at f${i} (/app/a.js:${i}:1)`)
  const frames = parseStack(['Error: x', '    at Array.map (native)', ...lines].join('\n'))
  expect(frames).toHaveLength(50)
  expect([frames[0].function, frames[48].function, frames[49].function]).toEqual(['f48', 'f0', 'Array.map'])
  // The `(error: …)` wrapper is removed before parsing. The native call has no file, so it takes
  // the throwing frame's.
  expect(parseStack('(error: at f (/app/a.js:1:1))\n    at Array.map (native)')[0]).toMatchObject({
    function: 'Array.map',
    filename: '/app/a.js',
  })
  expect(parseStack('words\nand more')).toEqual([])
})

// A path needs a leading slash, dot, upper-case drive letter or scheme to count, and
// `node_modules` rules it out even then.
test.each([
  ['/app/a.js', true],
  ['./a.js', true],
  ['c:/app/a.js', false],
  ['desktop/internal/a', false],
  ['/app/node_modules/zod/a.js', false],
  ['', false],
])('%s belongs to the app: %s', (file, own) => expect(filenameIsInApp(file)).toBe(own))
