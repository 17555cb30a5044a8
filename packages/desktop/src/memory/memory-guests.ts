import { createPublisher } from '@tesselwick/shared/publisher.ts'
import type { Guest, GuestEvents, Guests } from '../types/guests.ts'
import type { AppWindow } from '../types/windows.ts'
import { PICTURE } from './picture.ts'
import { rethrow } from './rethrow.ts'

/** A page of the web, played by the test. */
export type MemoryGuest = Guest & {
  /** The addresses it was at, oldest first, and the place in them that it is at now. */
  history: { entries: string[]; index: number }
  step(by: number): void
  /** What was done to the page, oldest first: `type`, `pressKey`, `click` and `command` with what they were given. */
  done: { what: string; with: unknown }[]
  /** Answers DevTools commands; without it, each answers an empty object. */
  onCommand(answer: (method: string, params: object) => unknown): void
  /** The page's browser tells something over DevTools. */
  tellCommandEvent(method: string, params: unknown): void
  pressChord(chord: string): void
  crash(): void
}

export type MemoryGuests = Omit<Guests, 'claim' | 'of'> & {
  claim(window: AppWindow, id: string): Promise<MemoryGuest>
  of(id: string): MemoryGuest | undefined
  /** Decides what an address leads to: its title, or why it can't be loaded. */
  onLoad(site: (address: string) => { title: string } | { error: string }): void
  /** What the app takes from the guests' keys. */
  chords(): string[]
}

/** A guest exists as soon as it is claimed: no page has to make its element first. */
export function createMemoryGuests(): MemoryGuests {
  const open = new Map<string, MemoryGuest>()
  let site: Parameters<MemoryGuests['onLoad']>[0] = (address) => ({ title: address })
  let chords: string[] = []
  return {
    async claim(window, id) {
      const known = open.get(id)
      if (known) return known
      const guest = createGuest(id, window, (address) => site(address))
      open.set(id, guest)
      guest.on('gone', () => open.delete(id))
      window.on('closed', () => void guest.close())
      return guest
    },
    of: (id) => open.get(id),
    setChords(next) {
      chords = next
    },
    chords: () => chords,
    onLoad(next) {
      site = next
    },
  }
}

function createGuest(id: string, window: AppWindow, site: Parameters<MemoryGuests['onLoad']>[0]): MemoryGuest {
  const news = createPublisher<GuestEvents>(rethrow)
  const hearers = new Set<Parameters<Guest['onCommandEvent']>[0]>()
  const history = { entries: ['about:blank'], index: 0 }
  const done: MemoryGuest['done'] = []
  let title = ''
  let answerCommand: Parameters<MemoryGuest['onCommand']>[0] = () => ({})
  let isOpen = true

  const at = () => history.entries[history.index]
  const arrive = (next: string) => {
    title = next
    news.publish('navigated', { address: at() })
  }
  const go = (isCrash: boolean) => {
    if (isOpen) news.publish('gone', { crashed: isCrash })
    isOpen = false
  }
  const doing = (what: string) => async (given: unknown) => void done.push({ what, with: given })

  return {
    id,
    window,
    targetId: `memory-${id}`,
    history,
    done,
    address: at,
    title: () => title,
    async command(method, params = {}) {
      done.push({ what: 'command', with: { method, params } })
      return answerCommand(method, params)
    },
    onCommandEvent(listener) {
      hearers.add(listener)
      return () => void hearers.delete(listener)
    },
    async load(address) {
      const found = site(address)
      if ('error' in found) {
        news.publish('failed', { address, reason: found.error })
        throw new Error(`${address}: ${found.error}`)
      }
      history.entries.splice(history.index + 1, Infinity, address)
      history.index = history.entries.length - 1
      arrive(found.title)
    },
    step(by) {
      const next = history.index + by
      if (next < 0 || next >= history.entries.length) return
      history.index = next
      const found = site(at())
      arrive('title' in found ? found.title : '')
    },
    type: doing('type'),
    pressKey: doing('pressKey'),
    click: doing('click'),
    picture: async () => PICTURE,
    savePage: async () => `MIME-Version: 1.0\r\nSnapshot-Content-Location: ${at()}\r\n\r\n`,
    close: async () => go(false),
    on: (name, listener) => news.subscribe(name, listener),
    onCommand(next) {
      answerCommand = next
    },
    tellCommandEvent: (method, params) => hearers.forEach((hearer) => hearer(method, params, undefined)),
    pressChord: (chord) => news.publish('chord', { chord }),
    crash: () => go(true),
  }
}
