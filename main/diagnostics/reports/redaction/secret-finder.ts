import { SECRET_MARKER } from '@tesselwick/shared/secrets.ts'
import { LOCAL_SECRET } from '../../exceptions/scrubber.ts'
import { secretsIn } from '../../exceptions/secrets-in.ts'
import type { Finder } from './literals.ts'

/** Finds keys, tokens and passwords. */
export const secretFinder: Finder = (reading) => {
  const served = Array.from(reading.includes('://') ? reading.matchAll(LOCAL_SECRET) : [], (match) => ({
    start: match.index + match[1].length,
    end: match.index + match[0].length,
  }))
  return [...secretsIn(reading), ...served].map(({ end, start }) => ({ start, end, token: SECRET_MARKER }))
}
