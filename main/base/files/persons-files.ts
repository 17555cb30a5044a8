import type { Stats } from 'node:fs'

/** A file or folder that the person has just put somewhere through the app, or taken away. */
type PersonsFile = {
  at: string
  /** For a text that was saved: its new content, and the file that it replaced. */
  saved?: { bytes: Uint8Array; was: Stats | undefined }
  /** Where it is in the trash, if it was moved there. */
  trashed?: string
}
type Follower = (file: PersonsFile) => void

const followers = new Set<Follower>()

/** Learns about everything that the person saves, creates and trashes, so that it isn't attributed to a program that runs at the same time. */
export function followPersonsFiles(follower: Follower): () => void {
  followers.add(follower)
  return () => void followers.delete(follower)
}

export const announcePersonsFile = (file: PersonsFile): void => followers.forEach((follower) => follower(file))
