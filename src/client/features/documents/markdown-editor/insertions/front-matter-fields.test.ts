import { expect, test } from 'vitest'
import { parse } from 'yaml'
import { mergeFrontMatter } from './merge-front-matter.ts'
import {
  changeProperty,
  isPropertySource,
  propertiesOf,
  removeProperty,
  setFrontMatterField,
  setPropertySource,
  sourceOfProperty,
} from './front-matter-fields.ts'

const valuesOf = (frontMatter: string) => parse(frontMatter.replace(/^---\r?\n/, '').replace(/---\s*$/, '')) as Record<string, unknown>

const FRONT_MATTER = `---
# Who may read this
title: "A plan"   # as on the cover
"odd key": 1.10
tags:
- choir
# kept for the tour
- travel

summary: >
  Several lines
  of words.

place: {town: Ghent, seats: [1, 2]}
author : Maren
draft: true
---
`

test('changing one property keeps every other line as it was', () => {
  for (const { key } of propertiesOf(FRONT_MATTER)) {
    const before = valuesOf(FRONT_MATTER)
    for (const value of [
      'short',
      'Plan: part 2',
      'see #5',
      '- a',
      '[x',
      ' spaced ',
      '1.10',
      '007',
      '“”',
      'a\\b "c"',
      "it's",
      '',
      '@me',
      'x:',
      '~',
    ]) {
      const changed = setFrontMatterField(FRONT_MATTER, key, value)
      const after = valuesOf(changed)
      expect(`${(after[key] as string | null) ?? ''}`).toBe(value)
      expect({ ...after, [key]: 0 }).toEqual({ ...before, [key]: 0 })
    }
  }
  expect(setFrontMatterField(FRONT_MATTER, 'title', 'B')).toBe(FRONT_MATTER.replace('"A plan"   #', '"B"   #'))
  expect(setFrontMatterField(FRONT_MATTER, 'tags', 'c')).toBe(
    FRONT_MATTER.replace('tags:\n- choir\n# kept for the tour\n- travel\n', 'tags: c\n'),
  )
})

test('line breaks are kept, and new properties come last', () => {
  expect(setFrontMatterField('---\r\ntitle: a\r\nx: b\r\n---\r\n', 'title', '#1')).toBe('---\r\ntitle: "#1"\r\nx: b\r\n---\r\n')
  expect(setFrontMatterField('---\ntitle: a\n---\n', 'date', 'today')).toBe('---\ntitle: a\ndate: today\n---\n')
  expect(setFrontMatterField('', 'title', 'a')).toBe('---\ntitle: a\n---\n')
})

test('rows show values as text, and are changed by their position', () => {
  expect(propertiesOf(FRONT_MATTER)).toEqual([
    { key: 'title', kind: 'text', value: 'A plan' },
    { key: 'odd key', kind: 'text', value: '1.10' },
    { key: 'tags', kind: 'list', value: 'choir, travel' },
    { key: 'summary', kind: 'fixed', value: '> Several lines of words.' },
    { key: 'place', kind: 'fixed', value: '{town: Ghent, seats: [1, 2]}' },
    { key: 'author', kind: 'text', value: 'Maren' },
    { key: 'draft', kind: 'text', value: 'true' },
  ])
  const longer = changeProperty(FRONT_MATTER, 2, { value: 'choir, a: b, ' })
  expect(valuesOf(longer)).toEqual({ ...valuesOf(FRONT_MATTER), tags: ['choir', 'a: b'] })
  expect(changeProperty('---\ntags: [a, b]\n---\n', 0, { value: 'a, b, c' })).toBe('---\ntags: [a, b, c]\n---\n')
  expect(changeProperty(FRONT_MATTER, 3, { key: 'about' })).toBe(FRONT_MATTER.replace('summary:', 'about:'))
  expect(removeProperty(FRONT_MATTER, 6)).toBe(FRONT_MATTER.replace('draft: true\n', ''))
  expect(removeProperty('---\na: b\n---\n', 0)).toBe('')
})

test('a property with several parts is edited in its source form, and never in a way that breaks others', () => {
  const nested = '---\r\ntitle: a\r\nauthor:\r\n  name: Maren\r\n  town: Ghent\r\nx: 1\r\n---\r\n'
  expect(sourceOfProperty(nested, 1)).toBe('author:\n  name: Maren\n  town: Ghent')
  expect(setPropertySource(nested, 1, 'author:\n  name: Ann\n')).toBe('---\r\ntitle: a\r\nauthor:\r\n  name: Ann\r\nx: 1\r\n---\r\n')
  for (const broken of ['author: [', 'words', 'author: 1\ntitle: 2', 'author: 1\n---\n# x', ' '.repeat(2) + 'a: 1\nb: 2'])
    expect(isPropertySource(nested, 1, broken)).toBe(false)
  expect(isPropertySource(nested, 1, 'author:\n  name: Ann\n')).toBe(true)
  // Somebody else has removed it meanwhile.
  expect(setPropertySource(nested, -1, 'place:\n  town: Ghent')).toBe(nested.replace('x: 1', 'x: 1\r\nplace:\r\n  town: Ghent'))
})

test('if two writers change different properties, both changes are kept', () => {
  const ours = setFrontMatterField(removeProperty(FRONT_MATTER, 5), 'title', 'Ours')
  const theirs = setFrontMatterField(setFrontMatterField(FRONT_MATTER, 'tags', 'theirs'), 'new', 'x')
  const both = mergeFrontMatter(FRONT_MATTER, ours, theirs)
  const { author: _author, ...rest } = valuesOf(FRONT_MATTER)
  expect(both.conflicts).toBe(0)
  expect(valuesOf(both.frontMatter)).toEqual({ ...rest, title: 'Ours', tags: 'theirs', new: 'x' })
  expect(mergeFrontMatter('---\na: 1\n---\n', '---\na: 2\n---\n', '---\na: 3\nb: 1\n---\n')).toEqual({
    conflicts: 1,
    frontMatter: '---\na: 2\nb: 1\n---\n',
  })
  expect(mergeFrontMatter('', '---\na: 2\n---\n', '---\nb: 1\n---\n').frontMatter).toBe('---\nb: 1\na: 2\n---\n')
})
