/*
 * Checks `isGone` against the ways that reading a parent folder can end: a full listing, a partial
 * one, an error, and an error beside an older listing. `listing` and `failed` build just the two
 * fields that it reads.
 */
import { ORPCError } from '@orpc/client'
import { expect, test } from 'vitest'
import type { ListedFolder } from '../../../../shared/computer-folder-patch.ts'
import { isGone } from './is-gone.ts'

/**
 * Has no entries by default, so the file asked about is missing from it.
 */
const listing = (more: Partial<ListedFolder> = {}) => ({
  data: { kind: 'listing', path: '/home/ann', display: '~', entries: [], total: 0, truncated: false, ...more } as ListedFolder,
  error: null,
})
/**
 * `isDefinedError` turns down an error without `defined: true`.
 */
const failed = (code: string) => ({ error: new ORPCError(code, { defined: true }) })

test.each([
  ['it is not in its folder any more', '/home/ann/a.md', listing(), true],
  ['its folder has gone with it', '/home/ann/a.md', failed('NOT_FOUND'), true],
  ['its folder went after it was read', '/home/ann/a.md', { ...listing({ truncated: true }), ...failed('NOT_FOUND') }, true],
  ['its folder can’t be read', '/home/ann/a.md', failed('FILE_SYSTEM_ERROR'), false],
  ['its folder is shown in part', '/home/ann/a.md', listing({ truncated: true }), false],
  ['it is a drive', '/', listing({ path: '/' }), false],
])('whether something is gone if %s', (_, path, read, gone) => {
  expect(isGone(path, read)).toBe(gone)
})
