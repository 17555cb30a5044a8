/*
 * Checks the icon search through its public function, comparing only names, and guards the list
 * against duplicate names.
 */
import { expect, test } from 'vitest'
import { PROJECT_ICONS, searchProjectIcons } from './project-icons.ts'

const found = (query: string) => searchProjectIcons(query).map(({ name }) => name)

test('icons are found by the beginnings of their words, the best match first', () => {
  expect(found('travels')).toEqual([])
  expect(found('Travel pla')).toEqual(['plane'])
  expect(found('game')[0]).toBe('gamepad')
  expect(found('book')).toEqual(['book', 'library'])
  // One or two letters score nothing, so only the number of results is compared here.
  expect(found('b').length).toBeGreaterThan(found('bi').length)
  expect([found(''), found(' - '), found('zzz')]).toEqual([[], [], []])
  expect(new Set(PROJECT_ICONS.map(({ name }) => name)).size).toBe(PROJECT_ICONS.length)
})
