/** A smaller difference does no harm. */
const TOLERATED_MS = 5 * 60_000
const UNITS = [
  ['days', 24 * 60 * 60_000],
  ['hours', 60 * 60_000],
  ['minutes', 60_000],
] as const

/** What the person should do if this computer's wrong clock makes a sign-in fail. Undefined if it agrees with the server's. */
export function clockAdvice(serverDate: string | null, now = Date.now()): string | undefined {
  const off = now - Date.parse(serverDate ?? '')
  const size = Math.abs(off)
  if (!(size > TOLERATED_MS)) return undefined
  const [unit, length] = UNITS.find((each) => size >= 2 * each[1]) ?? UNITS[2]
  return `This computer’s clock is about ${Math.round(size / length)} ${unit} ${off > 0 ? 'ahead' : 'behind'}. Set it right and sign in again.`
}
