import type { GuestEvents } from '@tesselwick/desktop/types/guests.ts'

type Wanted = Pick<GuestEvents['opens'], 'address' | 'placement'>

/** Whether a page may lead anybody there: to a file, only from a file. */
export const mayLeadTo = (address: string, opener: string): boolean =>
  /^https?:/i.test(address) || (/^file:/i.test(address) && /^file:/i.test(opener))

/** The tab that a page's link or script asks for; nothing where it wants a window of its own, or somewhere it may not lead. */
export function newTabOpenOf({ address, placement }: Wanted, opener: string): { url: string; background: boolean } | undefined {
  if (placement === 'window' || !mayLeadTo(address, opener)) return undefined
  return { url: address, background: placement === 'background' }
}
