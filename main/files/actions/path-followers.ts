import { captureServerException } from '../../base/capture-exception.ts'

/** Called for each thing that the app moved, so that data kept under its old path, or a path below it, can follow. */
type PathFollower = (from: string, to: string) => unknown

const followers = new Set<PathFollower>()

/** Calls `follower` for every move until the returned function is called. */
export function followMoves(follower: PathFollower): () => void {
  followers.add(follower)
  return () => void followers.delete(follower)
}

/** Tells the followers of a move. The move itself is done, even if one of them fails. */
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
