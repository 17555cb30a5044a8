/*
 * Checks how a page that is still being written reaches its frame, and how the saved file then
 * takes over. The first test covers the place of the foundation, the second the steps sent for a
 * growing source, and the third the reducer that picks the visible frame. No browser is involved:
 * feed state and frame state are plain values, passed from one call to the next. The order of the
 * calls is therefore part of what is tested.
 */
import { expect, test } from 'vitest'
import { DIRECTION, feedPage, foundationPlace, SETTLE_BY, type PageFeed } from './feed-page.ts'
import { liveFrames, NO_FRAMES, type LiveFrameEvent } from './live-frames.ts'

const FOUNDATION = '<style>f</style>'
const ASKS = `<!-- ${DIRECTION} -->`
/**
 * A number is the offset at which to insert the foundation, false means that none will be
 * inserted, and undefined means that the text so far doesn't settle it.
 */
const place = (source: string, isComplete = false) => foundationPlace(source, isComplete, FOUNDATION)

test('the foundation is inserted where a page asks for it, once that much is written', () => {
  expect([
    place(`<html>`),
    place(`<html><body class="a">`),
    place('x'.repeat(SETTLE_BY)),
    place(`${ASKS}<html><head>`),
    place(`${ASKS}<html><head lang="en"> <sty`),
    place(`${ASKS}<html><head> <title`),
    place(`${ASKS}<head>${FOUNDATION}`),
    place(`<head>${ASKS}`),
    place(`${ASKS}<p>`),
    place(`${ASKS}<body>`),
    place(`<!-- ${DIRECTION} <body>`),
    place(`<!-- ${DIRECTION} <body>`, true),
  ]).toEqual([
    undefined,
    false,
    false,
    undefined,
    undefined,
    `${ASKS}<html><head>`.length,
    false,
    false,
    undefined,
    ASKS.length,
    undefined,
    false,
  ])
  // With an empty foundation there is nothing to insert, so the answer is false even for a page
  // that asks.
  expect(foundationPlace(`${ASKS}<head><title`, false, '')).toBe(false)
})

test('a growing page is written piece by piece, and only starts over if its beginning changed', () => {
  let feed: PageFeed = {}
  const write = (source: string | undefined, isComplete = false) => {
    // Carries the feed over to the next call, as the frame component does with its ref, and leaves
    // the rest of the result to compare.
    const { feed: next, ...step } = feedPage(feed, source, isComplete, FOUNDATION)
    feed = next
    return step
  }
  const top = `${ASKS}<head><title>`
  expect(write('<!--')).toEqual({ open: true, pieces: [], close: false })
  // The null marks where the foundation goes. The text held back by the first call is sent along
  // with it.
  expect(write(top)).toEqual({ open: false, pieces: [`${ASKS}<head>`, null, '<title>'], close: false })
  expect(write(`${top}A`)).toEqual({ open: false, pieces: ['A'], close: false })
  // The call has ended, and its file is still being read.
  expect(write(undefined, true)).toEqual({ open: false, pieces: [], close: true })
  expect(write(`${top}A`, true)).toEqual({ open: false, pieces: [], close: false })
  expect(write('<body>B', true)).toEqual({ open: true, pieces: ['<body>B'], close: true })
})

test('the saved file replaces the live page once it has loaded and nothing moves', () => {
  const after = (...events: LiveFrameEvent[]) => events.reduce(liveFrames, NO_FRAMES)
  const file = (text: string): LiveFrameEvent => ({ type: 'file', text })
  const of = (type: 'loaded' | 'rest' | 'shows', key: number): LiveFrameEvent => ({ type, key })
  // The second stream and the repeated file change nothing, so the keys stay 0 and 1. Frame 1 has
  // loaded by the end, but must wait because frame 0 still moves.
  const written: LiveFrameEvent[] = [{ type: 'stream' }, { type: 'stream' }, of('shows', 0), file('a'), file('a'), of('loaded', 1)]
  expect(after(...written)).toMatchObject({ frames: [{ key: 0 }, { key: 1 }], moving: [0], shown: 0 })
  const taken = [...written, of('rest', 0)]
  expect(after(...taken)).toMatchObject({ moving: [1], retiring: [0], settling: 1, shown: 1 })
  expect(after(...taken, { type: 'retired' }, of('rest', 1))).toEqual({
    frames: [{ file: { text: 'a' }, isLoaded: true, key: 1 }],
    moving: [],
    nextKey: 2,
    retiring: [],
    shown: 1,
  })
  // A newer file replaces one that is still loading, and one that was shown disappears at once.
  const newer = after(file('a'), of('loaded', 0), file('b'), file('c'), of('loaded', 2))
  expect(newer).toMatchObject({ frames: [{ key: 0 }, { key: 2 }], moving: [], retiring: [0], shown: 2 })
})
