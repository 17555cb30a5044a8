import { randomBytes, timingSafeEqual } from 'node:crypto'

/** Known only to this process, and only while it runs. */
const internalKey = Buffer.from(`tesselwick-internal-${randomBytes(32).toString('hex')}`)

/** The key that model clients send. The provider proxy replaces it by the provider's own. */
export const getInternalKey = (): string => internalKey.toString()

export function isInternalKey(given: string | undefined): boolean {
  const bytes = Buffer.from(given ?? '')
  return bytes.length === internalKey.length && timingSafeEqual(bytes, internalKey)
}
