/*
 * Tests how steps become cards, how a card becomes a face, and when a partly written page is worth
 * showing. Small builders make steps for one activity row, which goes through cardsOf and, for
 * faces, on to workCardFace with a hand-written `places` map. The page check is tested directly on
 * source strings, including each prefix of a page and long repetitive input.
 */
import { growthOf, LINEAR_GROWTH } from '@tesselwick/shared/growth.fixture.ts'
import { describe, expect, test } from 'vitest'
import { StoreId } from '../../ids/store-id.ts'
import type { FileTouch } from '../../session-message/data-parts/turn-notes.ts'
import type { StepPart } from '../step-part.ts'
import type { ActivityRow, TurnRow, TurnStep } from '../turns/turn.ts'
import { cardsOf, walkBack } from './cards.ts'
import { workCardFace, workCardPaths } from './faces.ts'
import { pageDrawsEnough } from './page-draws-enough.ts'

/**
 * Shared by the built steps, because cardsOf lets a running call hold back only later calls of the
 * same message.
 */
const messageId = StoreId.newMessageId()
/**
 * A finished shell call unless `more` overrides it. Without `files` it has no facts, and so
 * produces no card by itself.
 */
const step = (more: Partial<StepPart>, files: FileTouch[] = []): TurnStep => ({
  type: 'step',
  tool: 'tool-bash',
  status: 'done',
  metadata: { id: StoreId.newPartId(), createdAt: new Date(0), messageId, sessionId: StoreId.newSessionId() },
  ...more,
  ...(files.length ? { facts: { step: StoreId.newPartId(), settled: true, apps: [], counts: [], hosts: [], files } } : {}),
})
const page = (url?: string, status: StepPart['status'] = 'done') =>
  step({ status, shows: { kind: 'page', changesPage: true, ...(url ? { url } : {}) } })
/**
 * The tool name matters: only for this tool does cardsOf check whether a file being written has
 * something to show.
 */
const write = (path: string, status: StepPart['status'], more: object = {}) =>
  step({ tool: 'tool-write_file', status, shows: { kind: 'file', path, ...more } })
/**
 * These steps have no `shows`, so their card can come only from the recorded files, which count
 * only if changed on disk.
 */
const changed = (...paths: string[]) =>
  step(
    {},
    paths.map((path) => ({ path, change: 'created', via: 'disk' })),
  )
const image = (path: string) => step({ tool: 'tool-read_file', shows: { kind: 'image', path, modifiedAt: 5 } })
const row = (...steps: TurnStep[]): ActivityRow => ({ kind: 'activity', id: 'a', steps, apps: [], sites: [], counts: [] })
const cards = (...steps: TurnStep[]) =>
  cardsOf(row(...steps)).map(({ changedFile, kind, steps: own }) => [kind, own.length, changedFile?.path])

test('calls of one kind share a card, and every file has its own', () => {
  // The plain step and the failed one produce no card and don't end the run either, so the two
  // remaining pages share one.
  expect(cards(page(), step({}), page(undefined, 'failed'), page())).toEqual([['page', 2, undefined]])
  expect(cards(write('a.md', 'done'), write('b.md', 'done')).map(([kind]) => kind)).toEqual(['files', 'files'])
  // Among several changed files, the only web page is chosen.
  expect(cards(changed('a.html', 'b.md'))).toEqual([['files', 1, 'a.html']])
  expect(cards(changed('b.md'))).toEqual([['files', 1, 'b.md']])
  // Two pages leave no single choice, and the second call has neither exactly one file to show nor
  // exactly one page.
  expect(cards(changed('a.html', 'b.html'), changed('a.ts', 'b.json'))).toEqual([])
})

test('a file that is being written has a card as soon as there is something to see', () => {
  const running = step({ status: 'running' })
  // A page with source doesn't wait for the running call, and text inside an open h1 is already
  // enough.
  expect(cards(running, write('a.html', 'writing', { source: '<h1>Moon' }))).toHaveLength(1)
  expect(cards(write('a.html', 'writing', { source: '<h1><b>' }))).toHaveLength(0)
  expect(cards(write('a.md', 'writing', { words: 'M' }))).toHaveLength(1)
  // The same file had a card in the line before. Here it has no `source`, so it waits for the
  // running call of its message.
  expect(cards(running, write('a.md', 'writing', { words: 'M' }))).toHaveLength(0)
  expect([cards(write('a.csv', 'writing')).length, cards(write('a.csv', 'done')).length, cards(write('a.ts', 'done')).length]).toEqual([
    0, 1, 0,
  ])
})

test('the newest card of a turn ends with what the person reads or answers after it', () => {
  const asks = step({ putsUpCard: true })
  const walked = (...rows: TurnRow[]) => {
    const card = walkBack({ rows })
    return typeof card === 'object' ? card.kind : card
  }
  // The cast is enough because walkBack reads only the `kind` of rows that aren't activities.
  const note = { kind: 'note' } as TurnRow
  // Neither the note nor the step without a card ends the walk, so it reaches the page in the
  // first row.
  expect(walked(row(page()), row(step({})), note)).toBe('page')
  // Only steps after the newest card's last step can end it; this one comes before.
  expect(walked(row(asks, page()))).toBe('page')
  expect(walked(row(page(), asks))).toBe('ended')
  // The last row has no card, so all its steps are checked before the walk would go further back.
  expect(walked(row(page()), row(asks))).toBe('ended')
  expect(walked(row(page()), { kind: 'text' } as TurnRow)).toBe('ended')
  expect(walked(row(step({})))).toBeUndefined()
})

describe('a card shows', () => {
  const face = (places: Record<string, string | null>, ...steps: TurnStep[]) => workCardFace(cardsOf(row(...steps)).at(-1)!, { places })
  // The faces are computed while this table is built, before its tests run. In the row with four
  // images, "constructor" has no place of its own, so the title counts four but the strip holds
  // three.
  test.each([
    [
      face({}, page('https://a.example/x', 'running')),
      { view: 'page/picture', isGoing: true, title: 'a.example', url: 'https://a.example/x' },
    ],
    [face({}, page()), { view: 'page/picture', isGoing: false, title: 'Browser' }],
    [face({ 'a.png': null }, image('a.png')), { view: 'images/opening', meta: 'Opened', title: 'a.png' }],
    [
      face({ 'a.png': '/a.png', 'b.png': '/b.png' }, image('a.png'), image('b.png'), image('constructor'), image('b.png')),
      {
        view: 'images/pictures',
        meta: '4 images',
        title: 'b.png',
        newest: { place: '/b.png', version: 5 },
        strip: ['/a.png', '/b.png', '/b.png'].map((place) => ({ place, version: 5 })),
      },
    ],
    [
      face({}, step({ tool: 'tool-generate_image', shows: { kind: 'generated' } })),
      { view: 'generated/generating', title: 'Generating the image' },
    ],
    [
      face({ 'a.html': '/a.html' }, write('a.html', 'writing', { source: '<img>' })),
      { view: 'files/page', title: 'a.html', meta: 'Writing', isWriting: true, path: 'a.html', place: '/a.html', source: '<img>' },
    ],
    [face({}, write('x/a.md', 'done', { words: 'Hi' })), { view: 'files/words', title: 'a.md', path: 'x/a.md', words: 'Hi' }],
    [
      face({ 'a.svg': '/a.svg' }, write('a.svg', 'done', { words: '<svg', isNew: false })),
      { view: 'files/picture', title: 'a.svg', meta: 'Updated', picture: { place: '/a.svg' } },
    ],
    [face({}, changed('a.md')), { view: 'files/none', title: 'a.md', meta: 'New file', path: 'a.md' }],
  ])('%o', (shown, expected) => expect(shown).toEqual(expected))

  test('what its paths lead to', () => {
    const [card] = cardsOf(row(changed('a.md')))
    // The steps are replaced to combine both sources of paths: the changed file comes first, and
    // the page adds nothing.
    expect(workCardPaths({ ...card, steps: [image('a.png'), page()] })).toEqual(['a.md', 'a.png'])
  })
})

// The limit is 200 characters, with single spaces between words counted: 39 words make 39 × 4 + 38
// = 194, and 41 make 41 × 4 + 40 = 204. Only the first h1 counts as the heading, so "Moon" in a
// second one is just four letters.
test.each([
  ['<IMG src=a>', true],
  ['<img src=a', false],
  ['<!-- <img> --><style>svg {}</style><script>"<svg>"</script><title>Moon</title>', false],
  ['<script><img>', false],
  ['<h1>', false],
  ['<h1><b> </b></h1><h1>Moon</h1>', false],
  ['<h1 class=a>Moon', true],
  [`<p>${'word '.repeat(39)}`, false],
  [`<p>${'word '.repeat(41)}`, true],
  [' \n'.repeat(500), false],
])('%j draws enough: %s', (source, enough) => expect(pageDrawsEnough(source)).toBe(enough))

test('a page always has enough to draw while it arrives, and is read in one pass', async () => {
  const source = `<!doctype html><style>p{}</style><p>1 < 2</p>${'<p>some words</p>'.repeat(40)}`
  // One answer for each prefix, from the empty string up to all but the last character.
  const answers = Array.from(source, (_, at) => pageDrawsEnough(source.slice(0, at)))
  // The last false comes directly before the first true, so the answer never reverts. The lone "<"
  // in "1 < 2" makes one prefix end where a tag might begin.
  expect(answers.lastIndexOf(false)).toBe(answers.indexOf(true) - 1)
  // Unclosed tags, scripts and comments would be costly if the rest were searched again from each
  // "<".
  for (const hostile of ['<', '<a ', '<script>', '<script></script>', '<!--', '</', '< '])
    expect(await growthOf((size) => pageDrawsEnough(hostile.repeat(size / hostile.length)))).toBeLessThan(LINEAR_GROWTH)
})
