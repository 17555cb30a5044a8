/*
 * Checks the search for a moved file on real temporary folders. Each case builds the same small
 * tree, notes the identity of `a/b/thing`, and then applies its renames in order. The search gets
 * only that identity and the old path, and must return the new path or undefined.
 */
import { mkdirSync, mkdtempSync, realpathSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { findByIdentity } from './found-by-identity.ts'
import { identityOf } from './identity.ts'

// With `a` renamed to `x`, the nearest folder left is the root, so `b/thing` is tried below each
// of its entries and `x/b/thing` matches.
test.each([
  { what: 'a renamed file', moves: [['a/b/thing', 'a/b/new']], to: 'a/b/new' },
  { what: 'a file whose folder was renamed', moves: [['a/b', 'a/c']], to: 'a/c/thing' },
  { what: 'a file below two renamed folders', moves: [['a', 'x']], to: 'x/b/thing' },
  { what: 'a file that went one folder up', moves: [['a/b/thing', 'a/thing']], isNear: true, to: 'a/thing' },
  { what: 'a file that went one folder down', moves: [['a/b/thing', 'a/b/down/new']], isNear: true, to: 'a/b/down/new' },
  { what: 'nothing beyond that', moves: [['a/b/thing', 'far/away/thing']], isNear: true, to: undefined },
  {
    what: 'no other file of the same name',
    moves: [
      ['a/b/thing', 'far/away/thing'],
      ['far/other', 'a/b/thing'],
    ],
    to: undefined,
  },
])('finds $what', async ({ isNear = false, moves, to }) => {
  const root = realpathSync(mkdtempSync(path.join(tmpdir(), 'found-')))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  for (const folder of ['a/b/down', 'far/away']) mkdirSync(path.join(root, folder), { recursive: true })
  for (const file of ['a/b/thing', 'far/other']) writeFileSync(path.join(root, file), file)
  const was = path.join(root, 'a/b/thing')
  // Has to be taken before the renames: afterwards the old path is empty or holds another file.
  const identity = (await identityOf(was))!
  for (const [from, now] of moves) renameSync(path.join(root, from), path.join(root, now))
  expect(await findByIdentity(identity, { was, isNear })).toBe(to && path.join(root, to))
})
