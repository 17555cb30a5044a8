/*
 * Checks which failures reach a person, and in what words. A declared refusal keeps its own text
 * unless that is a known or system message, while an undeclared error shows something only if its
 * text was translated.
 */
import { ORPCError } from '@orpc/client'
import { expect, test } from 'vitest'
import { reasonOf } from './reason-of.ts'

// The last row ends up empty because its message starts with a system code but has no cause that a
// person could act on.
test.each([
  ['The chat is being moved to the Trash.', 'The chat is being moved to the Trash.'],
  ['ENOSPC: no space left on device, write', 'The disk is full.'],
  ['2026-12-30-tour-a1b2c3 is not a chat.', 'This chat no longer exists.'],
  ['No chat has the id 2026-12-30-tour-a1b2c3.', 'This chat no longer exists.'],
  ['EIO: i/o error, write', 'The disk has a fault.'],
  ['EPERM: operation not permitted, write', 'Tesselwick isn’t allowed to read or change files there.'],
  ['ENOTCONN: transport endpoint is not connected, open', 'Its disk isn’t connected.'],
  ['ETIMEDOUT: the disk gives no answer', 'The disk isn’t answering.'],
  ['UNKNOWN: Unknown system error -122: Unknown system error -122, write', 'You’ve used up your space on this disk.'],
  ['ENOENT: no such file or directory, open', ''],
])('for a refusal with %j, a person is shown %j', (message, told) => {
  expect(reasonOf(new ORPCError('NOT_FOUND', { defined: true, message }))).toBe(told)
})

test('for an internal error, a person is only shown what they can fix', () => {
  // The same text passes in the table above, where the error is declared; here nothing translated
  // it, so it is withheld.
  expect(reasonOf(new Error('The chat is being moved to the Trash.'))).toBe('')
  // The cause is found even behind a prefix.
  expect(reasonOf(new Error('Could not write draft 1: ENOSPC: no space left on device, write'))).toBe('The disk is full.')
  expect(reasonOf(new Error(`EACCES: permission denied, open '/a'`))).toContain('isn’t allowed')
  expect(reasonOf(new Error('ENODEV: the folder of the workspace is not there'))).toContain('connect that')
})
