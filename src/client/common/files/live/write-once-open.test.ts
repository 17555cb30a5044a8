/*
 * Checks the order of letters typed around the moment a text takes the caret. Stubbed globals
 * collect the key listeners and timers, so the test itself decides when each runs. `press` adds a
 * letter to `text` directly unless a listener keeps it, and kept letters arrive through
 * `execCommand`.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { takeCaret, writeOnceOpen } from './write-once-open.ts'

afterEach(() => vi.unstubAllGlobals())

test('what is typed on while a slow text takes in earlier letters comes after those, however long it took to open', () => {
  let text = ''
  const hearers: ((event: object) => void)[] = []
  vi.stubGlobal('Element', class {})
  vi.stubGlobal('HTMLElement', class {})
  vi.stubGlobal('addEventListener', (type: string, hear: (event: object) => void, { signal }: { signal?: AbortSignal } = {}) => {
    if (type === 'keydown') hearers.push((event) => signal?.aborted || hear(event))
  })
  vi.stubGlobal('document', { querySelector: () => null, execCommand: (_: string, __: boolean, letters: string) => void (text += letters) })
  const timers = new Map<object, { run: () => void; after: number }>()
  vi.stubGlobal('setTimeout', (run: () => void, after = 0) => {
    const timer = {}
    timers.set(timer, { run, after })
    return timer
  })
  vi.stubGlobal('clearTimeout', (timer: object) => timers.delete(timer))
  const runTimers = (isDue: (after: number) => boolean) => {
    // A Map's loop also visits entries added while it runs, so the timer that `pressNext` sets
    // again runs in this same call.
    for (const [timer, { after, run }] of timers) if (isDue(after) && timers.delete(timer)) run()
  }
  const press = (key: string) => {
    let isKept = false
    const keep = () => (isKept = true)
    for (const hear of hearers) hear({ key, isTrusted: true, target: {}, preventDefault: keep, stopImmediatePropagation: keep })
    if (!isKept) text += key
  }

  writeOnceOpen('/Book/Chapter 4.md')
  press('a')
  takeCaret('/Book/Chapter 4.md')?.onTaken()
  // On a busy computer, the time in which the file should have opened is over before the text has the first letter.
  runTimers((after) => after > 0)
  // Still kept, because "a" waits for its timer. That timer then inserts "ab" together, and the
  // next finds nothing left and ends the listening.
  press('b')
  runTimers((after) => after === 0)
  press('c')
  expect(text).toBe('abc')
})
