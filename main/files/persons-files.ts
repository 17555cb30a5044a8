import type { Stats } from 'node:fs'

/** A file or folder that the person has just put somewhere through the app. */
type PersonsFile = {
  at: string
  /** Of a text that was saved: what it is now, and the file that it was written over. */
  saved?: { bytes: Uint8Array; was: Stats | undefined }
}
type Follower = (file: PersonsFile) => void

const followers = new Set<Follower>()

/** Hears of all that the person saves and makes, so that it is not taken for the doing of a program that runs meanwhile. */
export function followPersonsFiles(follower: Follower): () => void {
  followers.add(follower)
  return () => void followers.delete(follower)
}

export const tellPersonsFile = (file: PersonsFile): void => followers.forEach((follower) => follower(file))
