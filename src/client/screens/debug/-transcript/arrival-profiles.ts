import type { ArrivalProfile } from './frame-times.ts'

/** The ways in which a reply can arrive, by their names on the page. */
export const ARRIVAL_PROFILES = {
  Steady: { userMs: 1200, charsPerSecond: 240, stepMs: 700, jitter: 0.2 },
  Fast: { userMs: 600, charsPerSecond: 900, stepMs: 250, jitter: 0.3 },
  Slow: { userMs: 1500, charsPerSecond: 60, stepMs: 1800, jitter: 0.3 },
  'With stalls': { userMs: 1200, charsPerSecond: 320, stepMs: 700, jitter: 0.6, stallEvery: 7, stallMs: 1600 },
} satisfies Record<string, ArrivalProfile>
export type ArrivalName = keyof typeof ARRIVAL_PROFILES
