/*
 * Checks that watchers of one address share one title stream, which ends when the last of them
 * stops.
 */
import { expect, test, vi } from 'vitest'
import { createPageTitles } from './page-titles.ts'

test('links to the same page share its title, as long as one of them is drawn', async () => {
  const signals: AbortSignal[] = []
  const titles = createPageTitles((url) => async (signal) => {
    signals.push(signal)
    return (async function* () {
      yield null
      yield `Title of ${url}`
      await new Promise((resolve) => signal.addEventListener('abort', resolve))
    })()
  })
  const [first, second] = [vi.fn<() => void>(), vi.fn<() => void>()]
  const stops = [titles.watch('https://a.test', first), titles.watch('https://a.test', second)]
  await vi.waitFor(() => expect(titles.titleOf('https://a.test')).toBe('Title of https://a.test'))
  // Both listeners must have been told equally often, however many titles have arrived by now.
  expect(first.mock.calls.length).toBe(second.mock.calls.length)
  expect(titles.titleOf('https://b.test')).toBeUndefined()
  stops[0]()
  // A single signal shows that two watchers opened one stream. It must go on while the second
  // still watches.
  expect(signals.map(({ aborted }) => aborted)).toEqual([false])
  stops[1]()
  expect(signals.map(({ aborted }) => aborted)).toEqual([true])
  expect(titles.titleOf('https://a.test')).toBeUndefined()
})
