/*
 * Checks the scroll arithmetic as plain numbers, without a page: a mode, a geometry and settings
 * go in, and a write with the next mode, scroll position and blank space comes out. `settle` gives
 * the resting write, `pinned` adjusts that write so a held row keeps its place, and the resulting
 * mode goes back into `settle` for the next frame.
 */
import { expect, test } from 'vitest'
import { pinned, scrollableOf, settle, type Geometry, type ScrollMode } from './settle.ts'

/**
 * The view ends at 936 + 400 = 1336, which is 236 past the content, so the spacer of 300 starts
 * out larger than needed.
 */
const geometry: Geometry = { anchorTop: 1000, contentBottom: 1100, head: 0, scrollTop: 936, spacer: 300, topInset: 16, viewportHeight: 400 }
const anchor: ScrollMode = { kind: 'anchor', key: 'sent', contentAtAnchor: 1050 }
/**
 * The anchor rests at 1000 - 64 = 936. In the first-message case the inset of 100 is larger than
 * this room, so the rest is 100 - 100 = 0.
 */
const running = { anchorRoom: 64, autoScroll: true }
const idle = { ...running, autoScroll: false }

test.each([
  [
    'a sent message rests under its strip, over the room it needs',
    anchor,
    geometry,
    running,
    { mode: anchor, scrollTop: 936, spacer: 236 },
  ],
  [
    'a reply that fills the view is followed',
    anchor,
    { ...geometry, contentBottom: 1400 },
    running,
    { mode: { kind: 'follow' }, scrollTop: 1000, spacer: 0 },
  ],
  [
    'with nothing more to come it stays where it rests',
    anchor,
    { ...geometry, contentBottom: 1400 },
    idle,
    { mode: anchor, scrollTop: 936, spacer: 0 },
  ],
  [
    'the first message of a chat stays at the top',
    anchor,
    { ...geometry, anchorTop: 100, topInset: 100, contentBottom: 130 },
    running,
    { mode: anchor, scrollTop: 0, spacer: 270 },
  ],
  [
    'a view whose anchor is gone is the reader’s',
    anchor,
    { ...geometry, anchorTop: undefined },
    running,
    { mode: { kind: 'keep' }, spacer: 236 },
  ],
  ['following nothing leaves the position alone', { kind: 'follow' }, geometry, idle, { mode: { kind: 'follow' }, spacer: 0 }],
  [
    'the reader’s view only gives up blank space out of sight',
    { kind: 'keep' },
    { ...geometry, scrollTop: 800 },
    running,
    { mode: { kind: 'keep' }, spacer: 100 },
  ],
] satisfies [string, ScrollMode, Geometry, typeof idle, object][])('%s', (_, mode, at, settings, write) => {
  // `toEqual` fails on an unexpected number, so rows without `scrollTop` also prove that no
  // position is written.
  expect(settle(mode, at, settings)).toEqual(write)
})

test('a held row lifts the message that rests above it, in later frames too', () => {
  const write = pinned(settle(anchor, geometry, idle), geometry, idle, 900)
  expect(write).toMatchObject({ mode: { lift: 36 }, scrollTop: 900 })
  // The lift of 936 - 900 = 36 is kept in the mode; without it, the next frame would return to
  // 936.
  expect(settle(write.mode, geometry, idle).scrollTop).toBe(900)
})

test('if a held row would have to go below the top, blank space above the rows makes up for it, and is removed later', () => {
  const short = { ...geometry, contentBottom: 300, scrollTop: 0, spacer: 0 }
  const follow = { mode: { kind: 'follow' } as const, spacer: 0 }
  expect(pinned(follow, short, idle, -80)).toMatchObject({ head: 80, scrollTop: 0 })
  // The target counts the head already there: 30 - 80 = -50, so 50 of blank space must stay.
  // Below, 100 - 80 = 20 needs none.
  expect(pinned(follow, { ...short, head: 80 }, idle, 30)).toMatchObject({ head: 50, scrollTop: 0 })
  expect(pinned(follow, { ...short, contentBottom: 900, head: 80 }, idle, 100)).toMatchObject({ head: 0, scrollTop: 20 })
})

test('a held row does not move at all, even if the view scrolls by whole pixels', () => {
  const { head = 0, scrollTop = 0 } = pinned({ mode: { kind: 'keep' }, spacer: 300 }, geometry, idle, 900.3)
  // The position rounds up to 901 and a head of 0.7 takes back the excess.
  expect([scrollTop, scrollTop - head]).toEqual([901, expect.closeTo(900.3)])
})

test('nothing is below an end that is followed, however far the view lags behind', () => {
  const behind = { ...geometry, contentBottom: 2000 }
  // The view ends at 1336 of 2000, yet only the mode decides whether that counts as more below.
  expect(scrollableOf({ kind: 'follow' }, behind, running).end).toBe(false)
  expect(scrollableOf({ kind: 'keep' }, behind, running)).toEqual({ start: true, end: true })
})
