/*
 * Searches real temporary folders but takes owners and error codes from a table, so the results
 * don't depend on the account that runs the tests. `places` builds the tree, passes in its own
 * lookup and returns the found path relative to the root. The terminal message is tested apart
 * from this, on literal paths.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { shutPlaceIn, describeShutFolder } from './shut-place.ts'

const OWN = 1000
/** Creates folders that have other owners or can't be used. */
function places(given: Record<string, { owner?: number; code?: string }>) {
  const root = mkdtempSync(path.join(tmpdir(), 'shut-'))
  for (const name of Object.keys(given)) {
    mkdirSync(path.dirname(path.join(root, name)), { recursive: true })
    // The empty name stands for the root, which already exists as a folder.
    if (name) writeFileSync(path.join(root, name), '')
  }
  const look = (place: string) => {
    // Parents that aren't in the table, such as `b`, count as owned and usable, so the search goes
    // through them.
    const { code, owner = OWN } = given[path.relative(root, place)] ?? {}
    return { owner, isFolder: !path.extname(place), ...(code && { code }) }
  }
  // With two levels, `b/c.json` is still looked at, but `b/c/d.json` would be at level 3.
  const shut = shutPlaceIn(root, 2, { look, account: OWN })
  return shut && { ...shut, path: path.relative(root, shut.path) }
}

test.each([
  ['all that the account can use, also of others', { 'a.json': {}, 'b/c.json': { owner: 0 } }, undefined],
  ['a file that root left in a room', { 'b/c.json': { owner: 0, code: 'EACCES' } }, { path: 'b/c.json', reason: 'foreign', isRoots: true }],
  ['a read-only disk', { '': { code: 'EROFS' } }, { path: '', reason: 'locked', isRoots: false }],
  ['a folder that is closed to its owner', { '': { code: 'EACCES' } }, { path: '', reason: 'denied', isRoots: false }],
  ['a file that the app closes itself', { 'closed.file': { code: 'EACCES' } }, undefined],
  ['what lies deeper', { 'b/c/d.json': { owner: 0, code: 'EACCES' } }, undefined],
])('%s', (_name, given, found) => expect(places(given)).toEqual(found))

test('the command is only offered for folders in the person’s home', () => {
  const words = (folder: string) => describeShutFolder({ path: `${folder}/x`, reason: 'foreign', isRoots: true }, [folder], '/home/ann')
  expect(words('/home/ann/.config/App data')).toBe(
    `/home/ann/.config/App data/x belongs to root. Fix that, then start again: sudo chown -R "$USER" '/home/ann/.config/App data'`,
  )
  // The home folder itself isn't below home, so it gets no recursive command either.
  for (const folder of ['/home/ann', '/usr']) expect(words(folder)).not.toContain('chown')
})
