/*
 * Tests spelling at three levels: plain functions with invented dictionaries, the jobs called
 * directly on temporary folders, and a real child process for the waiting times. A tiny dictionary
 * is built byte by byte, so the reader is tested without a file from a browser. The English test
 * leaves the folder empty and so uses the app's own dictionaries.
 */
import type { ChildProcess } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startJobProcess } from '../base/jobs/job-processes.ts'
import { readBrowserDictionary } from './browser-dictionary.ts'
import { spellingCorrectionsFor, type Dictionary } from './corrections.ts'
import { fileOf } from './dictionaries.ts'
import { SPELLING_JOBS } from './spelling-jobs.ts'
import { createSpelling } from './spelling.ts'

/**
 * A dictionary with "a", "ant", "b" and "bee", where "ant" and "bee" can take an "s". Contains every kind of node that the browser writes.
 */
function smallDictionary(): Buffer {
  const lines = (...all: string[]) => Buffer.from(`${all.join('\0')}\0\0`)
  // In the order in which the reader expects them: groups, endings, replacements, other lines.
  // Replacements are pairs, so "ph" and "f" become "REP ph f".
  const tables = [lines('AF 2', 'AF S', 'AF X'), lines('SFX S Y 1', 'SFX S 0 s .'), lines('ph', 'f'), lines('TRY aentb')]
  // The header takes 32 bytes, and the places of the four tables take 4 bytes each.
  const begin = 32 + 16
  const placeOf = (table: number) => begin + tables.slice(0, table).reduce((sum, { length }) => sum + length, 0)
  const tree = placeOf(tables.length)
  const wide = (...numbers: number[]) => {
    const bytes = Buffer.alloc(numbers.length * 4)
    numbers.forEach((number, index) => bytes.writeUInt32LE(number, index * 4))
    return bytes
  }
  const [a, b, e, n, t] = Buffer.from('abent')
  // The root is a wide table for "a" and "b". It has 3 + 2 × 4 = 11 bytes, so the node for "a" is
  // at 11, and the one for "b" is 15 bytes later, at 26. Changing a node's length shifts these
  // places.
  const nodes = [
    [0xc2, a, 2, ...wide(tree + 11, tree + 26)],
    [0xe2, 0, 0, n, 2, 0x00, 0x00, 0x60, 0x01, t, 0, 2, 0, 0xff, 0xff],
    [0xc1, e, 1, 7, 0, 9, 0, 0x00, 0x00, 0xf1, e, 0, 0, 0x00, 0x01],
  ]
  // A table node stores only its first byte and counts up from there, so the root works only if
  // "b" directly follows "a".
  expect(b - a).toBe(1)
  const body = Buffer.concat([wide(...tables.map((_, table) => placeOf(table))), ...tables, Buffer.from(nodes.flat())])
  // The digest covers everything after the header, so it must be computed last.
  return Buffer.concat([Buffer.from('BDic\x02\0\0\0'), wide(32, tree), createHash('md5').update(body).digest(), body])
}

/**
 * Must be called while a test runs, because `onTestFinished` removes the folder.
 */
function placesWith(
  languages: string[],
  { dictionaries = {}, ownWords = '' }: { dictionaries?: Record<string, Buffer>; ownWords?: string } = {},
) {
  const folder = mkdtempSync(path.join(tmpdir(), 'spelling-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const places = { languages, dictionaries: path.join(folder, 'Dictionaries'), ownWords: path.join(folder, 'Custom Dictionary.txt') }
  mkdirSync(places.dictionaries)
  for (const [name, bytes] of Object.entries(dictionaries)) writeFileSync(path.join(places.dictionaries, name), bytes)
  writeFileSync(places.ownWords, ownWords)
  return places
}

test('corrections use the browser’s dictionaries, as soon as there is one for each of the person’s languages', async () => {
  const { words } = readBrowserDictionary(smallDictionary())
  // "5" is the number of entries. "ant" has one for each of its two groups. Sorted, because the
  // reader takes the last open branch first.
  expect(words.trim().split('\n').toSorted()).toEqual(['5', 'a', 'ant/1', 'ant/2', 'b', 'bee/1'])
  // Only half of the file has arrived, and the rest is empty.
  const half = { 'de-DE-3-0.bdic': smallDictionary().fill(0, 90) }
  // The header with the digest is intact, but the bytes from 90 on are zero, so the digest no
  // longer matches.
  await expect(SPELLING_JOBS.correct({ places: placesWith(['de'], { dictionaries: half }), word: 'beess' })).rejects.toThrow('damaged')
  const whole = { 'de-DE-3-0.bdic': smallDictionary() }
  const correct = (places: ReturnType<typeof placesWith>, word: string) => SPELLING_JOBS.correct({ places, word })
  const both = placesWith(['de', 'fr'], { dictionaries: whole })
  // There is no file for French, so even a misspelled German word gets no corrections.
  expect(await correct(both, 'beess')).toBeUndefined()
  const one = placesWith(['de'], { dictionaries: whole, ownWords: 'Beesen\nchecksum_v1 = 1\n' })
  // "bees" is right only through "bee/1": group 1 is S, which adds an "s".
  expect([await correct(one, 'bees'), await correct(one, 'beess'), await correct(one, 'Beesen')]).toEqual([
    undefined,
    ['bees', 'bee'],
    undefined,
  ])
})

test('English is corrected even if the browser has no dictionary for it', async () => {
  const places = placesWith(['en-GB'])
  const first = async (word: string) => (await SPELLING_JOBS.correct({ places, word }))?.[0]
  // Swapping neighbouring letters gives "first" and "the". A word typed with a curly apostrophe
  // gets its correction with one too.
  expect(await Promise.all(['frist', 'teh', 'dont', 'wouldn’t', 'woudn’t'].map(first))).toEqual([
    'first',
    'the',
    "don't",
    undefined,
    'wouldn’t',
  ])
  // Both spellings are correct, and so are words in a script that English doesn't use.
  expect(await Promise.all(['colour', 'organise', 'organize', 'Привед'].map(first))).toEqual([undefined, undefined, undefined, undefined])
})

test('a word that is correct in one language is correct, and each language gives its first correction before any second one', () => {
  const dictionary = (language: string, right: string, suggestions: string[]): Dictionary => ({
    language,
    isRight: (word) => word === right,
    suggestions: () => suggestions,
  })
  const dictionaries = [
    dictionary('de', 'Haus', ['an', '-heit', 'am']),
    dictionary('en', 'house', ['and', 'an']),
    dictionary('ru', 'дом', ['да']),
  ]
  const correct = (word: string) => spellingCorrectionsFor(word, dictionaries, new Set())
  // For "ahn", "-heit" is dropped as half a compound. That leaves an, am and and, an, which taken
  // in turn without repeats give an, and, am. Only the Russian dictionary has the alphabet of
  // "дон".
  expect([correct('house'), correct('ahn'), correct('дон')]).toEqual([undefined, ['an', 'and', 'am'], ['да']])
})

test.each([
  ['en-US', 'en-US-10-1.bdic'],
  ['de', 'de-DE-3-0.bdic'],
  ['es', 'es-ES-3-0.bdic'],
  ['es-419', 'es-419-3-0.bdic'],
  ['sv', 'sv-SE-3-0.bdic'],
  ['en-GB', undefined],
])('the dictionary of %s is %s', (language, file) => {
  // The file for "es-419" comes before the one for "es-ES", so taking the first file that starts
  // with "es-" would be wrong for "es".
  const files = ['de-DE-3-0.bdic', 'en-US-10-1.bdic', 'es-419-3-0.bdic', 'es-ES-3-0.bdic', 'sv-SE-3-0.bdic']
  expect(fileOf(language, files)).toBe(file)
})

test('only one menu waits for dictionaries that open slowly, or for a process that hangs', async () => {
  const { dictionaries, languages, ownWords } = placesWith(['en-US'])
  const processes: ChildProcess[] = []
  const spelling = createSpelling({
    logger: silentLogger,
    spellchecker: () => ({ dictionaries, languages, ownWords, addWord: async () => {} }),
    start() {
      const started = startJobProcess(new URL('spelling-process.ts', import.meta.url))
      processes.push(started)
      return started
    },
  })
  onTestFinished(() => processes.forEach((one) => one.kill('SIGKILL')))
  // False if the answer is there after one turn of the event loop. Otherwise waits for it, and
  // gives "in vain" if it is undefined.
  const isWaitedFor = async () => {
    let isThere = false
    const answer = spelling.correctionsOf('recieve').finally(() => (isThere = true))
    await new Promise(setImmediate)
    return isThere ? false : ((await answer) ?? 'in vain')
  }
  expect(await isWaitedFor()).not.toBe(false)
  await vi.waitFor(async () => expect(await spelling.correctionsOf('recieve')).toContain('receive'))
  // A stopped process neither answers nor exits, as if it hung.
  processes[0].kill('SIGSTOP')
  // The calls run one after the other: the first uses up its waiting time, so the second returns
  // at once.
  expect([await isWaitedFor(), await isWaitedFor()]).toEqual(['in vain', false])
})
