/*
 * Checks the logic behind the icons page without rendering it: searching for apps, the line above
 * the results, toggling an app, grouping samples and shortening file names.
 */
import { expect, test } from 'vitest'
import { toggledSlug } from './app-icons-tab.tsx'
import { findApps, foundLine, MAX_FOUND, queryOf } from './find-apps.ts'
import { groupSamples, shownExtension } from './glyph-groups.ts'

const apps = [
  { name: 'Google Drive', slug: 'drive' },
  { name: 'Notes', slug: 'my-notes' },
]

// "google" occurs only in a name and "my-" only in a slug, so both fields are covered. Blank text
// becomes an empty query, which finds nothing rather than everything.
test('apps are found by their names and slugs, however the text is typed', () => {
  expect(findApps(apps, queryOf('  google ')).map(({ slug }) => slug)).toEqual(['drive'])
  expect(findApps(apps, queryOf('MY-')).map(({ slug }) => slug)).toEqual(['my-notes'])
  expect(findApps(apps, queryOf('  '))).toEqual([])
})

// The rows at 12 and 13 stand on either side of the limit: exactly MAX_FOUND results are not yet
// cut.
test.each([
  ['', 0, 'Look up any of the 40 apps in the catalog.'],
  ['x', 0, 'No app matches that.'],
  ['x', 1, 'One app matches.'],
  ['x', MAX_FOUND, `${MAX_FOUND} apps match.`],
  ['x', MAX_FOUND + 1, `${MAX_FOUND + 1} apps match, so here are the first ${MAX_FOUND}.`],
])('the search for "%s" that found %i says so', (query, found, line) => {
  expect(foundLine({ found, query, total: 40 })).toBe(line)
})

test('an app that is clicked twice moves to the end', () => {
  expect(toggledSlug(toggledSlug(['a', 'b'], 'a'), 'a')).toEqual(['b', 'a'])
})

test('every icon has a group, even one from elsewhere, with its sample files in order', () => {
  // The name must not be one of the sprite's, or the group would keep the sprite's icon and the
  // search by identity would fail.
  const own = { name: 'mine' }
  const samples = ['.b', '.a'].map((label) => ({ fileName: `x${label}`, label }))
  const groups = groupSamples(samples, () => own)
  expect(groups.find(({ icon }) => icon === own)?.labels).toEqual(['.a', '.b'])
  // Both samples resolve to the outside icon, so all the other groups stay empty.
  expect(groups.filter(({ labels }) => !labels.length).length).toBe(groups.length - 1)
  // With the real samples no group may be empty. A new sprite icon without a sample file fails
  // here.
  expect(groupSamples().every(({ labels }) => labels.length)).toBe(true)
})

test.each([
  ['a.tar.gz', '.gz'],
  ['.gitignore', '.gitignore'],
  ['Dockerfile', 'Dockerfile'],
])('the extension of %s is %s', (name, shown) => {
  expect(shownExtension(name)).toBe(shown)
})
