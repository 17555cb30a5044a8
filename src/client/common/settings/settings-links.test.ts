/*
 * Tests how the name in a link to a setting becomes a page, a row or a search, and in which order
 * search results come. The last test compares the guide on disk with the names that the code
 * accepts, so renaming a screen or setting means changing the guide too.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { NAMED_SCREENS, SHORTCUTS_NAME } from '../../window/openers/named-screens.ts'
import type { SettingsEntry } from './settings-index.ts'
import { matchSettings, settingsTargetOf } from './settings-links.ts'

const INDEX: SettingsEntry[] = [
  { id: 'memory-folder', tab: 'Memory', title: 'Where memories lie', mark: 'memory-row' },
  { id: 'zoom', tab: 'General', title: 'Zoom' },
  { id: 'Memory', tab: 'Memory', title: 'Memory', page: true },
]

// Pages are compared without regard to case and before the index. `provider:abc` isn't in the
// index, so its prefix alone decides the page. A name of separators leaves an empty search.
test.each([
  ['MEMORY', { kind: 'page', tab: 'Memory' }],
  ['zoom', { kind: 'row', mark: 'zoom', tab: 'General' }],
  ['memory-folder', { kind: 'row', mark: 'memory-row', tab: 'Memory' }],
  ['provider:abc', { kind: 'row', mark: 'provider:abc', tab: 'Providers' }],
  ['dark_mode-toggle', { kind: 'search', search: 'dark mode toggle' }],
  ['-_:', { kind: 'search', search: '' }],
])('the setting %s leads to its place', (name, target) => {
  expect(settingsTargetOf(name, INDEX)).toEqual(target)
})

// "Where memories lie" doesn't contain "memory", so that entry matches by its page alone.
test('matches in a title come before matches by page', () => {
  const found = matchSettings([{ id: 'x', tab: 'Memory', title: 'Import' }, ...INDEX], 'memory')
  expect(found[0]).toEqual({ entry: INDEX[2], titleRanges: [0, 6] })
  expect(found.slice(1).map(({ entry, pageRanges, titleRanges }) => [entry.id, pageRanges, titleRanges])).toEqual([
    ['x', [0, 6], undefined],
    ['memory-folder', [0, 6], undefined],
  ])
  expect(matchSettings(INDEX, '  ')).toEqual([])
})

test('every screen and setting in the guide for agents exists', () => {
  const guide = readFileSync(new URL('../../../../resources/registry/skills/tesselwick-guide/reference.md', import.meta.url), 'utf8')
  // Reads from a heading to the next `#`, so a `#` within a section would cut its list short.
  const namesIn = (section: string) => {
    const [, text = ''] = new RegExp(`^## ${section}\n([^#]*)`, 'm').exec(guide) ?? []
    return Array.from(text.matchAll(/\(`([^`]+)`\)/g), ([, name = '']) => name)
  }
  expect(namesIn('Screens').toSorted()).toEqual([...NAMED_SCREENS.keys(), SHORTCUTS_NAME].toSorted())
  // Without this, a missing heading would give an empty list and the next check would pass.
  expect(namesIn('Settings').length).toBeGreaterThan(20)
  expect(namesIn('Settings').filter((name) => settingsTargetOf(name).kind === 'search')).toEqual([])
})
