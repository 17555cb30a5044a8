/*
 * Checks how dotted paths are walked to an object with a `call` function, and the exact message
 * for each kind of path that is refused.
 */
import { expect, test } from 'vitest'
import { resolveRpcProcedure } from './resolve-rpc-procedure.ts'

const byId = { call: () => 'chat' }
const client = { workspace: { chats: { byId }, note: 'text' } }

test('a dotted path names a procedure', () => {
  // Empty segments are dropped, so the double dot does no harm.
  expect(resolveRpcProcedure(client, 'workspace..chats.byId')).toBe(byId)
  expect(resolveRpcProcedure(client.workspace, 'chats.byId')).toBe(byId)
})

// `note` is a string, not a node to descend into, so even its real property `length` counts as
// unknown.
test.each([
  ['', 'Invalid RPC path: ""'],
  ['..', 'Invalid RPC path: ".."'],
  ['workspace.chat.byId', 'Unknown RPC path segment "chat" in "workspace.chat.byId"'],
  ['workspace.note.length.x', 'Unknown RPC path segment "length" in "workspace.note.length.x"'],
  ['workspace', '"workspace" is not a callable RPC procedure'],
  ['workspace.note', '"workspace.note" is not a callable RPC procedure'],
])('the path "%s" is refused: %s', (path, words) => {
  expect(() => resolveRpcProcedure(client, path)).toThrow(new Error(words))
})
