import { realpathSync } from 'node:fs'
import { attempt } from '@tesselwick/shared/attempt.ts'

/** Where a path leads; undefined if nothing is there or it can't be looked at. */
export const realPathOf = (place: string): string | undefined => attempt(() => realpathSync.native(place))

/** The same, or else the path as it is. */
export const realPathOrSame = (place: string): string => realPathOf(place) ?? place
