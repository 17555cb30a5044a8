import type { Guests } from '../types/guests.ts'
import type { AppWindow } from '../types/windows.ts'
import { createMemoryGuest, type MemoryGuest, type Site } from './memory-guest.ts'

export type MemoryGuests = Omit<Guests, 'claim' | 'of'> & {
  claim(window: AppWindow, id: string): Promise<MemoryGuest>
  of(id: string): MemoryGuest | undefined
  /** Decides what an address leads to. Without it, each is a page that is called by its address. */
  onLoad(site: Site): void
  /** What the app takes from the guests' keys. */
  chords(): string[]
}

/** A guest exists as soon as it is claimed: no page has to make its element first. */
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
    onLoad(next) {
      site = next
    },
  }
}
