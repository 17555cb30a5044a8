import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { applySpellCheckerLanguages, spellCheckerLanguagesFor } from './spelling.ts'

test.each([
  ['a region’s own dictionary', ['en-GB', 'en-US'], ['en-GB', 'en-US']],
  ['that of the language, once for two regions', ['de_CH', 'de-AT'], ['de']],
  ['another region’s', ['pt', 'xx', 'EN-nz'], ['pt-BR', 'en-GB']],
])('the dictionary for a language is %s', (_, preferred, dictionaries) => {
  expect(spellCheckerLanguagesFor(preferred, ['de', 'en-GB', 'en-US', 'pt-BR', 'pt-PT'])).toEqual(dictionaries)
})

test('the browser finds the person’s languages in its profile, next to everything else there', async () => {
  const profile = mkdtempSync(path.join(tmpdir(), 'profile-'))
  onTestFinished(() => rmSync(profile, { recursive: true }))
  const file = path.join(profile, 'Default/Preferences')
  const read = () => JSON.parse(readFileSync(file, 'utf8')) as unknown
  const said: unknown[] = []
  const apply = (languages: string[], platform: NodeJS.Platform = 'linux') =>
    applySpellCheckerLanguages({ languages, logger: { warn: (words) => said.push(words) }, platform, profile })
  await apply(['de-CH', 'fr'], 'darwin')
  expect(read).toThrow('ENOENT')
  await apply(['de-CH', 'fr'])
  expect(read()).toEqual({ spellcheck: { dictionaries: ['de', 'fr'] } })
  writeFileSync(file, JSON.stringify({ zoom: 2, spellcheck: { dictionaries: ['de'], words: 1 } }))
  await apply(['nl'])
  expect(read()).toEqual({ zoom: 2, spellcheck: { dictionaries: ['nl'], words: 1 } })
  // The browser itself can handle a damaged file.
  writeFileSync(file, '{"zoom"')
  await apply(['de'])
  expect([readFileSync(file, 'utf8'), said]).toEqual(['{"zoom"', ['Could not change the browser’s settings']])
})
