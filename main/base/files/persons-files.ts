import type { Stats } from 'node:fs'

/** A file or folder that the person has just made or saved through the app. Those that they moved are in `moves.ts`. */
export type PersonsFile = {
  at: string
  /** For a text that was saved: its new content, what it replaced if that was read, and the file that it replaced. */
  saved?: { bytes: Uint8Array; had?: Uint8Array | undefined; was: Stats | undefined }
}
type Follower = (file: PersonsFile) => void

const followers = new Set<Follower>()

/** Learns about everything that the person saves and creates, so that it isn't attributed to a program that runs at the same time. */
export function followPersonsFiles(follower: Follower): () => void {
  followers.add(follower)
  return () => void followers.delete(follower)
}

export const announcePersonsFile = (file: PersonsFile): void => followers.forEach((follower) => follower(file))
