import type { Message } from '@tesselwick/shared/reply-fences/message.ts'

export const ADDRESS = /(?<![\p{L}\p{N}._%+-])[\p{L}\p{N}._%+-]+@[\p{L}\p{N}-]+(?:\.[\p{L}\p{N}-]+)+/gu

const addressesIn = (names: string | undefined): string => (names?.match(ADDRESS) ?? []).join(',')

/** A message as a mail program takes it over. Without an address in "To" it goes elsewhere, and there is none. */
export function mailOf({ bcc, cc, subject, to }: Message, body: string) {
  const email = addressesIn(to)
  return email ? { email, subject, body, cc: addressesIn(cc), bcc: addressesIn(bcc) } : undefined
}
