import { randomBytes, timingSafeEqual } from 'node:crypto'

/** Known to this process alone, for as long as it runs. */
const internalKey = Buffer.from(`tesselwick-internal-${randomBytes(32).toString('hex')}`)

/** What model clients send as their key: the provider proxy puts the provider's own in its place. */
export const getInternalKey = (): string => internalKey.toString()

export function isInternalKey(given: string | undefined): boolean {
  const bytes = Buffer.from(given ?? '')
  return bytes.length === internalKey.length && timingSafeEqual(bytes, internalKey)
}
