import { writeSync } from 'node:fs'

// What the app and the keeper say to each other, through two pipes that outlive the keeper. The app asks `<number> <journal>` once a program has
// ended, and hears the number again when everything is noted of how the programs of that journal have left their files.

/** What the keeper needs to know. */
export type KeeperGiven = {
  /** The folder for journals and originals. */
  store: string
  /** Folders in which nothing is kept. */
  notKept: readonly string[]
  /** Whether there was another keeper before. */
  isNext: boolean
  /** Only lets programs go on, since keepers before it ended at once. */
  isBare?: boolean
}
/** The descriptors that it gets. */
export const [LISTENER, ASKED, TOLD, SLOTS_FILE] = [3, 4, 5, 6]

export function tell(pipe: number, text: string): void {
  try {
    writeSync(pipe, text)
  } catch {
    // The other side has ended.
  }
}
