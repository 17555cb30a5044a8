import path from 'node:path'
import type { Disk } from './disk.ts'

/**
 * Settles once the disk of a path has answered, whatever it said: one that is gone would hold up whoever changes something on it, some
 * for ever. Rejects with ETIMEDOUT.
 */
export async function whenDiskAnswers(at: string, disk: Disk): Promise<void> {
  try {
    await disk.look('examine', { at: path.dirname(at) })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ETIMEDOUT') throw error
  }
}
