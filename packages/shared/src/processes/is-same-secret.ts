import { timingSafeEqual } from 'node:crypto'

/** Compares without telling by its time how much is right. */
export function isSameSecret(given: string, secret: string): boolean {
  const [one, other] = [Buffer.from(given), Buffer.from(secret)]
  return one.length === other.length && timingSafeEqual(one, other)
}
