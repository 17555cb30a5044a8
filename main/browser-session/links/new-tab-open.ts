import type { GuestEvents } from '@tesselwick/desktop/types/guests.ts'

type Wanted = Pick<GuestEvents['opens'], 'address' | 'placement'>

/** Whether a page may link to the address. Only local files may link to files. */
export const mayLeadTo = (address: string, opener: string): boolean =>
  /^https?:/i.test(address) || (/^file:/i.test(address) && /^file:/i.test(opener))

/** The tab that a page's link or script asks for. Undefined if it wants a separate window, or an address that it may not link to. */
export function newTabOpenOf({ address, placement }: Wanted, opener: string): { url: string; background: boolean } | undefined {
  if (placement === 'window' || !mayLeadTo(address, opener)) return undefined
  return { url: address, background: placement === 'background' }
}
