import { captureServerException } from '../../base/capture-exception.ts'

/** Hears of each thing that the app moved, so that what is kept under its old path, or one below it, can follow. */
type PathFollower = (from: string, to: string) => unknown

const followers = new Set<PathFollower>()

/** Hears of every move until the answered function is called. */
export function followMoves(follower: PathFollower): () => void {
  followers.add(follower)
  return () => void followers.delete(follower)
}

/** The move itself is done, whatever becomes of those who follow it. */
export async function followMove(from: string, to: string): Promise<void> {
  if (from === to) return
  for (const follower of followers) {
    try {
      await follower(from, to)
    } catch (error) {
      captureServerException(error, { area: 'files' })
    }
  }
}
