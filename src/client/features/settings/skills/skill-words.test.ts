/*
 * Checks the wording that people see for skill names and descriptions.
 */
import { expect, test } from 'vitest'
import { skillSummary, skillTitle } from './skill-words.ts'

test.each([
  ['release-notes', 'Release notes'],
  ['PDF', 'PDF'],
  ['Skill creator', 'Skill creator'],
])('the skill %s is listed as %s', (name, title) => expect(skillTitle(name)).toBe(title))

// "e.g. a bill" isn't split, as a lowercase letter follows. In the second case no sentence would
// be left, so the whole description stays.
test.each([
  ['Reads PDF files. Use it when the user gives you one, e.g. a bill. Works offline.', 'Reads PDF files. Works offline.'],
  ['Use when the user asks for figures.', 'Use when the user asks for figures.'],
])('for %j a person reads %j', (description, summary) => expect(skillSummary(description)).toBe(summary))
