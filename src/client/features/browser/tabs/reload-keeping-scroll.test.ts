/*
 * Tests the scroll restoring with a fake guest that records the positions it is asked to scroll
 * to. Each load puts the page at its top, and the listeners run only when arrive is called, so two
 * loads can overlap.
 */
import { expect, test } from 'vitest'
import { keepingScroll } from './reload-keeping-scroll.ts'

test('a page that is loaded twice quickly returns to the person’s scroll position', async () => {
  const loaded = new Set<() => void>()
  let place = { x: 0, y: 700 }
  const held: string[] = []
  const guest = {
    url: () => 'file:///a.html',
    on: (_name: string, listener: () => void) => {
      loaded.add(listener)
      return () => void loaded.delete(listener)
    },
    async run(source: string) {
      if (source.includes('scrollTo')) held.push(/top: (\d+)/.exec(source)?.[1] ?? '')
      return place
    },
  } as unknown as Parameters<typeof keepingScroll>[0]
  const load = async () => void (place = { x: 0, y: 0 })
  const arrive = async () => {
    for (const listener of Array.from(loaded)) listener()
    await new Promise(setImmediate)
  }

  await keepingScroll(guest, load)
  await keepingScroll(guest, load)
  await arrive()
  // Both loads aim for 700, though the page was already at 0 when the second began.
  expect(held).toEqual(['700', '700'])

  place = { x: 0, y: 90 }
  await keepingScroll(guest, load)
  await arrive()
  expect(held.at(-1)).toBe('90')
})
