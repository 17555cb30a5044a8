/*
 * Checks how the shortcut guide searches its entries and which entries it has for a given system
 * and build. Both tests work on the real list from `shortcutEntries`, so changing a shortcut's
 * label or group can break them.
 */
import { expect, test } from 'vitest'
import { matchShortcuts, shortcutEntries } from './match-shortcuts.ts'

test('a search finds shortcuts by their own words, which it marks, and by their group', () => {
  const entries = shortcutEntries('linux', false)
  // An empty search keeps every entry.
  expect(matchShortcuts(entries, '')).toHaveLength(entries.length)
  const view = matchShortcuts(entries, 'view')
  expect(view.length).toBeGreaterThan(3)
  // Found by its group alone: "Zoom in" doesn't contain "view", so there is nothing to mark in the
  // label.
  expect(view).toContainEqual({ entry: { accelerator: 'CmdOrCtrl+=', group: 'View', label: 'Zoom in' }, labelRanges: null })
  // The ranges are pairs of start and end, the end not included: 0 to 5 marks "Close" and 6 to 7
  // marks the "t" of "tab".
  expect(matchShortcuts(entries, 'close t')[0]).toMatchObject({ entry: { label: 'Close tab' }, labelRanges: [0, 5, 6, 7] })
  expect(matchShortcuts(entries, 'zqx')).toEqual([])
})

test('the guide lists the shortcuts of this build, system and person', () => {
  // Passes its arguments straight on, so each line below shows the system and the flag it tests.
  const labels = (...given: Parameters<typeof shortcutEntries>) => shortcutEntries(...given).map(({ label }) => label)
  expect(labels('windows', false)).not.toContain('Quit')
  expect(labels('mac', false)).toContain('Quit')
  // These two depend on the flag alone, as the system is the same in both checks.
  for (const label of ['Reload app', 'Capture window']) {
    expect(labels('linux', false)).not.toContain(label)
    expect(labels('linux', true)).toContain(label)
  }
})
