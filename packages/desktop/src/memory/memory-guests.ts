import type { Guests } from '../types/guests.ts'
import type { AppWindow } from '../types/windows.ts'
import { createMemoryGuest, type MemoryGuest, type Site } from './memory-guest.ts'

export type MemoryGuests = Omit<Guests, 'claim' | 'of'> & {
  claim(window: AppWindow, id: string): Promise<MemoryGuest>
  of(id: string): MemoryGuest | undefined
  /** Sets what addresses lead to. Without it, each leads to a page whose title is the address. */
  onLoad(site: Site): void
  /** The chords that the app takes from the guests' keys. */
  chords(): string[]
  /** Ends all pages as when the browser ends. */
  endAll(): void
}

/** Creates guests that exist as soon as they are claimed: no page has to create their element first. */
export function createMemoryGuests(): MemoryGuests {
  const open = new Map<string, MemoryGuest>()
  let site: Site = (address) => ({ title: address })
  let chords: string[] = []
  return {
    async claim(window, id) {
      const known = open.get(id)
      if (known) return known
      const guest = createMemoryGuest(id, window, (address) => site(address))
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
    endAll: () => open.values().forEach((guest) => void guest.close()),
    onLoad(next) {
      site = next
    },
  }
}
