import { expect, vi } from 'vitest'
import type { Guest, GuestDialog, GuestEvents } from '../types/guests.ts'

/** Pages that both the test server and the fake have, by path. */
export const PAGES: Record<string, { title: string; status?: number; text: string }> = {
  '/one': { title: 'One', text: 'A word, another Word and a sword' },
  '/two': { title: 'Two', text: 'Nothing here' },
  '/missing': { title: 'Missing', status: 404, text: 'There is no such page' },
}

/** The error for `/lost`, whose server closes the connection without a response. This also works on a computer without a network. */
export const LOST = { error: 'ERR_EMPTY_RESPONSE', code: -324 }

/** What the cases need, of a browser or of the fake. */
type GuestStage = {
  open: () => Promise<Guest>
  addressOf: (path: string) => string
  crash: (guest: Guest) => void
  /** Opens a dialog in the page, waits, and returns the answer that the page gets. */
  ask: (guest: Guest, dialog: GuestDialog) => Promise<unknown>
}

/** Records a guest's events as they come, each with its value. */
function hear(guest: Guest, ...names: (keyof GuestEvents)[]) {
  const heard: unknown[] = []
  for (const name of names) guest.on(name, (event) => heard.push(event === undefined ? [name] : [name, event]))
  return heard
}
const LOADS = ['started', 'document', 'navigated', 'ready', 'finished', 'failed'] as const

/** How a guest behaves, both in the browser and in the fake. */
export const guestCases: [name: string, play: (stage: GuestStage) => Promise<void>][] = [
  [
    'a load is told step by step, with its HTTP status',
    async ({ open, addressOf }) => {
      const guest = await open()
      for (const [path, status] of [['/one', 200] as const, ['/missing', 404] as const]) {
        const heard = hear(guest, ...LOADS)
        const address = addressOf(path)
        await guest.load(address)
        await vi.waitFor(() => expect(heard.at(-1)).toEqual(['finished']))
        const document = { frame: guest.targetId, address }
        const navigated = { address, status, isWithinPage: false }
        expect(heard).toEqual([['started', { address }], ['document', document], ['navigated', navigated], ['ready'], ['finished']])
        await vi.waitFor(() => expect(guest.state()).toMatchObject({ address, title: PAGES[path].title, isLoading: false, stage: 'idle' }))
      }
    },
  ],
  [
    'a failed load has the browser’s number and name, and the page is at the address that failed',
    async ({ open, addressOf }) => {
      const guest = await open()
      await guest.load(addressOf('/one'))
      const heard = hear(guest, 'navigated', 'failed', 'finished')
      const address = addressOf('/lost')
      await expect(guest.load(address)).rejects.toThrow(LOST.error)
      const failed = { address, code: LOST.code, name: LOST.error, isMainFrame: true }
      await vi.waitFor(() => expect(heard).toContainEqual(['failed', failed]))
      await vi.waitFor(() => expect(guest.state()).toMatchObject({ address, isLoading: false, stage: 'idle' }))
      expect(heard.filter(([name]: any) => name === 'navigated')).toEqual([])
    },
  ],
  [
    'the pages that it can step to begin with the first that was loaded',
    async ({ open, addressOf }) => {
      const guest = await open()
      const [one, two] = [addressOf('/one'), addressOf('/two')]
      await guest.load(one)
      await vi.waitFor(() => expect(guest.state().title).toBe('One'))
      await vi.waitFor(async () => expect(await guest.history()).toEqual({ entries: [{ address: one, title: 'One' }], index: 0 }))
      expect([guest.state().canGoBack, await guest.step(-1), await guest.step(1)]).toEqual([false, false, false])
      await guest.load(two)
      await vi.waitFor(() => expect(guest.state()).toMatchObject({ address: two, title: 'Two', canGoBack: true, canGoForward: false }))
      expect(await guest.step(-1)).toBe(true)
      await vi.waitFor(() => expect(guest.state()).toMatchObject({ address: one, title: 'One', canGoBack: false, canGoForward: true }))
      await guest.clearHistory()
      expect(guest.state()).toMatchObject({ address: one, canGoBack: false, canGoForward: false })
    },
  ],
  [
    'a fresh one takes over what another could step to, and nobody hears of the pages that are not loaded',
    async ({ open, addressOf }) => {
      const guest = await open()
      const heard = hear(guest, 'started', 'navigated', 'document')
      const entries = ['/one', '/two', '/missing'].map((path) => ({ address: addressOf(path), title: PAGES[path].title }))
      await guest.restore({ entries, index: 1 })
      await vi.waitFor(() => expect(guest.state()).toMatchObject({ title: 'Two', stage: 'idle', canGoBack: true, canGoForward: true }))
      expect(await guest.history()).toEqual({ entries, index: 1 })
      expect(heard.map(([name, { address }]: any) => [name, address])).toEqual(
        ['started', 'document', 'navigated'].map((name) => [name, addressOf('/two')]),
      )
      await guest.step(-1)
      await vi.waitFor(async () => expect(await guest.find('word')).toMatchObject({ matches: 3 }))
      expect(guest.state()).toMatchObject({ address: addressOf('/one'), canGoBack: false })
      await guest.step(2)
      await vi.waitFor(() => expect(guest.state()).toMatchObject({ title: 'Missing', canGoForward: false }))
    },
  ],
  [
    'text is found in turn, forwards and backwards',
    async ({ open, addressOf }) => {
      const guest = await open()
      await guest.load(addressOf('/one'))
      await vi.waitFor(async () => expect(await guest.find('another')).toEqual({ matches: 1, active: 1 }))
      const active: number[] = []
      for (const isBackwards of [false, false, false, false, true, true]) active.push((await guest.find('word', { isBackwards })).active)
      expect(active).toEqual([1, 2, 3, 1, 3, 2])
      expect(await guest.find('Word', { isCaseSensitive: true })).toEqual({ matches: 1, active: 1 })
      expect(await guest.find('nowhere')).toEqual({ matches: 0, active: 0 })
      await guest.stopFind()
      expect(await guest.find('word', { isBackwards: true })).toEqual({ matches: 3, active: 3 })
    },
  ],
  [
    'what a page asks stands in its state until it is answered',
    async ({ open, addressOf, ask }) => {
      const guest = await open()
      await guest.load(addressOf('/one'))
      const dialog: GuestDialog = { kind: 'prompt', message: 'Your name?', text: 'Ada' }
      const answered = ask(guest, dialog)
      await vi.waitFor(() => expect(guest.state().dialog).toEqual(dialog))
      await guest.answerDialog(true, 'Grace')
      expect(await answered).toBe('Grace')
      await vi.waitFor(() => expect(guest.state().dialog).toBeUndefined())
    },
  ],
  [
    'a crashed page refuses every command until the next load',
    async ({ open, addressOf, crash }) => {
      const guest = await open()
      await guest.load(addressOf('/one'))
      const heard = hear(guest, 'crashed', 'gone')
      const session = await guest.openSession()
      crash(guest)
      await vi.waitFor(() =>
        expect(heard).toEqual([['crashed', { reason: expect.any(String) as string, exitCode: expect.any(Number) as number }]]),
      )
      for (const one of [guest.command('Runtime.evaluate', { expression: '1' }), session.send('Runtime.evaluate', { expression: '1' })])
        await expect(one).rejects.toThrow('crashed')
      expect([guest.state().isCrashed, await guest.processId()]).toEqual([true, undefined])
      await guest.load(addressOf('/two'))
      await vi.waitFor(() => expect(guest.state()).toMatchObject({ isCrashed: false, title: 'Two' }))
      await session.send('Runtime.evaluate', { expression: '1' })
      expect(await guest.processId()).toBeGreaterThan(0)
    },
  ],
  [
    'a session ends once, with whoever opened it or with its page',
    async ({ open, addressOf }) => {
      const guest = await open()
      await guest.load(addressOf('/one'))
      const [one, two] = [await guest.openSession(), await guest.openSession()]
      const ended: string[] = []
      one.onEnd(() => ended.push('one'))
      two.onEnd(() => ended.push('two'))
      one.end()
      one.end()
      await expect(one.send('Page.enable')).rejects.toThrow('ended')
      await two.send('Page.enable')
      await guest.close()
      await vi.waitFor(() => expect(ended).toEqual(['one', 'two']))
      await expect(two.send('Page.enable')).rejects.toThrow('ended')
      await expect(guest.command('Page.enable')).rejects.toThrow('gone')
    },
  ],
  [
    'a page’s sound can be stopped',
    async ({ open, addressOf }) => {
      const guest = await open()
      await guest.load(addressOf('/one'))
      await guest.mute(true)
      await vi.waitFor(() => expect(guest.state().isMuted).toBe(true))
      await guest.mute(false)
      await vi.waitFor(() => expect(guest.state().isMuted).toBe(false))
    },
  ],
]
