import { NO_FOLLOW, READ_FLAGS } from '@tesselwick/workspace/lib/files/own-file.ts'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'

/** Reads a file that an agent could have put there. Throws if it is a link, no ordinary file, or longer than it could sensibly be. */
export const readSmallFile = (file: string, mostBytes: number): Buffer => readWholeNow(file, mostBytes, READ_FLAGS | NO_FOLLOW)
