import { DISK_STATES } from './system-errors.ts'

/**
 * Why a disk doesn't take what the app writes: it is full, can only be read, isn't there, fails, or gives no answer; or the person's account
 * may not write there.
 */
export type DiskRefusal = keyof typeof DISK_STATES | 'forbidden'

/** A disk that refuses what the app must save. The system's own may have no name. */
export type ShownDisk = {
  name?: string | undefined
  why: DiskRefusal
  /** Whether the chats are on it. */
  hasChats?: boolean
}

/** Says which disk refuses, and why. */
export function refusalWords({ name, why }: Pick<ShownDisk, 'name' | 'why'>): string {
  if (why === 'forbidden') return 'Tesselwick isn’t allowed to change its folder'
  if (why === 'away' && !name) return 'Your Tesselwick folder isn’t where it was'
  return `${name ? `“${name}”` : 'Your disk'} ${DISK_STATES[why]}`
}
