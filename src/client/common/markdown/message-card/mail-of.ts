import type { Message } from '@tesselwick/shared/reply-fences/message.ts'

export const ADDRESS = /(?<![\p{L}\p{N}._%+-])[\p{L}\p{N}._%+-]+@[\p{L}\p{N}-]+(?:\.[\p{L}\p{N}-]+)+/gu

const addressesIn = (names: string | undefined): string => (names?.match(ADDRESS) ?? []).join(',')

/** The mail for a message, to be opened in a mail program. Undefined without an address in "To", because then the message isn't a mail. */
export function mailOf({ bcc, cc, subject, to }: Message, body: string) {
  const email = addressesIn(to)
  return email ? { email, subject, body, cc: addressesIn(cc), bcc: addressesIn(bcc) } : undefined
}
