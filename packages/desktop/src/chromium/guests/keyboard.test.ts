import { expect, test, vi } from 'vitest'
import type { HeldKey } from '../../page/guest-news.ts'
import type { OwnWindow } from '../app-window.ts'
import type { HeldGuest } from './held-guest.ts'
import { addGuest, answerChord, noteChord, personComes, takeKey } from './keyboard.ts'

const keyDown = (key: string, at: number): HeldKey => ({
  at,
  isDown: true,
  key,
  code: '',
  keyCode: 0,
  modifiers: 0,
  location: 0,
  isRepeat: false,
})
const answers = (value: unknown) => ({ result: { value } })
const guestOf = (session: object) =>
  ({
    id: 'one',
    targetId: 'page',
    session,
    parts: new Map([['page', { session, worlds: new Map([[1, 'page']]) }]]),
  }) as unknown as HeldGuest

test('what follows a shortcut waits for its answer, also if the page tells of it only after it has handled the key', async () => {
  const pressed: string[] = []
  const kept = ['Tab', 'a'].map(keyDown)
  const window = {
    lastTyped: () => 0,
    noteTyping() {},
    session: {
      async send(method: string, { expression = '', key = '' }) {
        if (method === 'Input.dispatchKeyEvent') pressed.push(key)
        return answers(expression.includes('.take(') ? { keys: kept.splice(0), guest: 'one' } : {})
      },
    },
  } as unknown as OwnWindow
  let isTold = false
  const session = {
    on() {},
    async send() {
      // The browser passes on what a page tells in its order, but not in that of its keys.
      if (pressed.length && !isTold) noteChord(one, window, Date.now())
      isTold = pressed.length > 0
      return answers(true)
    },
  }
  const one = guestOf(session)
  addGuest(one, window)
  await answerChord(window, async () => {})
  expect(pressed).toEqual(['Tab'])
  await answerChord(window, async () => {}, { at: Date.now() })
  await vi.waitFor(() => expect(pressed).toEqual(['Tab', 'a']))
})

test('a page gets its keys again only after each that it has told of, also if it told of one at the last moment', async () => {
  const done: string[] = []
  const next = [keyDown('b', 1)]
  const window = {
    noteTyping() {},
    session: {
      async send(method: string, { key = '' }) {
        if (method === 'Input.dispatchKeyEvent') done.push(key)
        return answers({ keys: [], guest: 'one' })
      },
    },
  } as unknown as OwnWindow
  const session = {
    on() {},
    async send(_method: string, { expression = '' }) {
      if (expression.includes('.free(')) done.push('free')
      // All keys have been passed on, and the page is about to get its own again.
      if (expression.endsWith('.refocus(false)')) for (const key of next.splice(0)) takeKey(one, window, { isCaretNeeded: false, key })
      return answers(true)
    },
  }
  const one = guestOf(session)
  addGuest(one, window)
  takeKey(one, window, { isCaretNeeded: false, key: keyDown('a', 0) })
  await vi.waitFor(() => expect(done).toContain('free'))
  expect(done).toEqual(['a', 'b', 'free'])
})

test('a shortcut in a page doesn’t overtake letters that still wait for the answer to an earlier one', async () => {
  const done: string[] = []
  const kept = [keyDown('a', 1), keyDown('c', 3)]
  const window = {
    noteTyping() {},
    session: {
      async send(method: string, { expression = '', key = '' }) {
        if (method === 'Input.dispatchKeyEvent') done.push(key)
        return answers(expression.includes('.take(') ? { keys: kept.splice(0) } : { kept })
      },
    },
  } as unknown as OwnWindow
  const earlier = Promise.withResolvers<void>()
  const answered = answerChord(window, () => earlier.promise)
  const key = { ...keyDown('t', 2), modifiers: 2 }
  await answerChord(window, async () => void done.push('answer'), { at: Date.now(), key })
  expect(done).toEqual([])
  earlier.resolve()
  await answered
  expect(done.slice(0, 2)).toEqual(['a', 't'])
  expect(done).not.toContain('answer')
})

test('what is typed after a shortcut waits for its answer, also if keys were just being passed on', async () => {
  const done: string[] = []
  const window = {
    noteTyping() {},
    session: {
      async send(method: string, { expression = '', key = '' }) {
        if (method === 'Input.dispatchKeyEvent') done.push(key)
        if (!expression.includes('.take(')) return answers({})
        // The page tells of them while the window is still busy.
        if (!done.length) {
          noteChord(one, window, Date.now())
          takeKey(one, window, { isCaretNeeded: false, key: keyDown('a', 1) })
        }
        return answers({ keys: [], guest: 'one' })
      },
    },
  } as unknown as OwnWindow
  const session = { on() {}, send: async () => answers(true) }
  const one = guestOf(session)
  addGuest(one, window)
  await personComes(one, window)
  expect(done).toEqual([])
  await answerChord(window, async () => void done.push('answer'), { at: Date.now() })
  expect(done).toEqual(['answer', 'a'])
})
