import { attempt } from '@tesselwick/shared/attempt.ts'
import { NO_FOLLOW, READ_FLAGS } from '@tesselwick/workspace/lib/files/own-file.ts'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'

/** Reads a file that an agent could have put there. Throws if it is a link, no ordinary file, or longer than it could sensibly be. */
export const readSmallFile = (file: string, mostBytes: number): Buffer => readWholeNow(file, mostBytes, READ_FLAGS | NO_FOLLOW)

/** Settings and hooks are never this long. */
const MOST_BYTES = 1024 * 1024

/** The text of such a file; undefined if it is missing, no ordinary file, or too long. */
export const smallTextOf = (file: string): string | undefined => attempt(() => readSmallFile(file, MOST_BYTES).toString('utf8'))
