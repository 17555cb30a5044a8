import { lstatSync } from 'node:fs'
import { attempt } from '../attempt.ts'

/** Whether something is at a path, even a broken link. Not if a part of the path is a file or may not be looked into. */
export const isThere = (place: string): boolean => attempt(() => lstatSync(place, { throwIfNoEntry: false })) !== undefined
