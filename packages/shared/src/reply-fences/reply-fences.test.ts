import { expect, test } from 'vitest'
import { isAddressableChatFilePath, parseFilesBlock } from './files-block.ts'
import { isMessageDocument, parseMessage } from './message.ts'

test('a files fence has one path on each line', () => {
  expect(parseFilesBlock('out/a b.md\r\n\n  notes/  \n')).toEqual(['out/a b.md', 'notes/'])
})

test.each([
  ['output/a.md', true],
  ['a/../b.md', true],
  ['workspace:/a/b.md', true],
  ['~/a.md', true],
  ['/home/me/a.md', true],
  ['C:\\a\\b.md', true],
  ['../other/a.md', false],
  ['a/../../b.md', false],
  ['workspace:/../b.md', false],
  ['https://x.test/a.md', false],
  ['javascript:a.md', false],
  ['/', false],
  [' ', false],
  ['a\0.md', false],
])('%j can be a file of a chat: %s', (path, can) => {
  expect(isAddressableChatFilePath(path)).toBe(can)
})

test.each([
  ['To: Anna <a@x.test>\nSubject: Room #5\n\nHello,\n  you\n', { to: 'Anna <a@x.test>', subject: 'Room #5', body: 'Hello,\n  you' }],
  ['---\nto: Anna\nsubject: H', { to: 'Anna', subject: 'H', body: '' }],
  ['No headers', { body: 'No headers' }],
])('the message of %j', (text, message) => {
  expect(parseMessage(text)).toEqual(message)
})

test.each([
  ['---\nto: Anna\n---\nHello', true],
  ['To: Anna\n\nHello', true],
  ['To: do things\n- one', false],
  ['To: Anna', false],
  ['---\ntitle: Notes\n---\nTo: Anna', false],
  ['---\nto: Anna\n\nnever closed', false],
  ['# To: Anna\n\nHello', false],
])('%j is a message document: %s', (text, is) => {
  expect(isMessageDocument(text)).toBe(is)
})
