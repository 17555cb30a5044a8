/*
 * Checks how attachments become a message: the prompt and files that `submissionOf` builds, and
 * how `mergeItems` applies outside changes to a list. It also covers waiting for a parcel's reads
 * and telling temporary paths from lasting ones. The two helpers below build items whose paths
 * follow from their names, so a file and a folder of one name share a path but not an id.
 */
import { expect, test } from 'vitest'
import { mergeItems, submissionOf, type AttachedItem } from './attached-item.ts'
import { createParcel } from '../../features/chat/composer/attachments/parcel.ts'
import { isBorrowedPath, pastedTextItem } from './read-file.ts'

const file = (name: string): AttachedItem => ({ type: 'file', id: name, name, mimeType: 'text/plain', size: 1, path: `/a/${name}` })
const folder = (name: string): AttachedItem => ({ type: 'folder', id: `folder ${name}`, path: `/a/${name}` })

test.each([
  [' words ', [file('x')], 'words'],
  ['', [], ''],
  [' ', [file('x'), file('y')], 'Review the 2 added files to help with this request.'],
  ['', [folder('x')], 'Review the 1 attached folder to help with this request.'],
  ['', [file('x'), folder('y'), folder('z')], 'Review the 1 added file and 2 attached folders to help with this request.'],
])('the text %j with some attachments is sent as it should be read', (words, items, prompt) => {
  expect(submissionOf(words, items, 'm').prompt).toBe(prompt)
})

test('a file is sent with its path, or with its bytes', () => {
  // The sent name comes from the path, not from `shown`. The pasted text is three bytes in UTF-8,
  // two for é and one for the line break, and counts as two lines.
  const items = [{ ...file('x.txt'), name: 'shown' } as AttachedItem, pastedTextItem('é\n')]
  expect(submissionOf('', items, 'm').files).toEqual([
    { filename: 'x.txt', mimeType: 'text/plain', size: 1, path: '/a/x.txt' },
    { filename: 'pasted-text-2-lines.txt', mimeType: 'text/plain', size: 3, content: 'w6kK' },
  ])
})

test('a change from outside adds each path once, and does not change an equal list', () => {
  const items = [file('x'), folder('y')]
  // `toBe` demands the same array back: the path is already listed, though under another id, and
  // the gone one never was.
  expect(mergeItems(items, { added: [{ ...file('x'), id: 'other' }], gone: ['/a/none'] })).toBe(items)
  // Here x goes by `gone` and y by `keep`, which leaves only z.
  expect(mergeItems(items, { added: [file('z')], gone: ['/a/x'], keep: (path) => path !== '/a/y' })).toEqual([file('z')])
})

test('a group of files is complete once everything that started in it has been read', async () => {
  const parcel = createParcel()
  parcel.read(Promise.resolve([file('x')]))
  expect([await parcel.whenRead(), parcel.items()]).toEqual([true, [file('x')]])
  // A read that gives undefined makes the next wait false, and only that one.
  parcel.read(Promise.resolve(undefined))
  expect([await parcel.whenRead(), await parcel.whenRead()]).toEqual([false, true])
})

test('paths that other programs only provide temporarily are not sent', () => {
  const paths = ['/var/folders/a/b/T/x.png', '/tmp/x', 'C:\\Users\\A\\AppData\\Local\\Temp\\x', '/home/ann/tmp/x']
  expect(paths.map(isBorrowedPath)).toEqual([true, true, true, false])
})
