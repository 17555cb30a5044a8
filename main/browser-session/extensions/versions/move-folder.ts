import { rename } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'

const ATTEMPTS = 5
const PAUSE_STEP_MS = 200
/** On Windows a virus scanner may hold a file of the folder open for a moment. */
const HELD_OPEN: ReadonlySet<unknown> = new Set(['EACCES', 'EBUSY', 'EPERM'])

/** Gives a folder another place by one rename. */
export async function moveFolder(from: string, to: string): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await rename(from, to)
    } catch (error) {
      if (attempt === ATTEMPTS || !HELD_OPEN.has((error as NodeJS.ErrnoException).code)) throw error
      await pause(attempt * PAUSE_STEP_MS)
    }
  }
}

/** The same for a folder that may not be there. Answers whether it was. */
export async function moveFolderIfThere(from: string, to: string): Promise<boolean> {
  try {
    await moveFolder(from, to)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return false
    throw error
  }
}
