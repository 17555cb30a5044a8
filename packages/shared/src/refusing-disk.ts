/**
 * Why a disk doesn't take what the app writes: it is full, can only be read, isn't there, fails, or gives no answer; or the person's account
 * may not write there.
 */
export type DiskRefusal = 'full' | 'read-only' | 'away' | 'failing' | 'silent' | 'forbidden'

/** A disk that refuses what the app must save. The system's own may have no name. */
export type ShownDisk = {
  name?: string | undefined
  why: DiskRefusal
  /** Whether the chats are on it. */
  hasChats?: boolean
}

/** Says which disk refuses, and why. */
export function refusalWords({ name, why }: Pick<ShownDisk, 'name' | 'why'>): string {
  const disk = name ? `“${name}”` : 'Your disk'
  switch (why) {
    case 'full':
      return `${disk} is full`
    case 'read-only':
      return `${disk} can only be read`
    case 'away':
      return name ? `${disk} isn’t connected` : 'Your Tesselwick folder isn’t where it was'
    case 'failing':
      return `${disk} isn’t working properly`
    case 'silent':
      return `${disk} isn’t answering`
    case 'forbidden':
      return 'Tesselwick isn’t allowed to change its folder'
  }
}
