import { followMovedFiles, pathAfter } from './moved-files.ts'

/** What closed editors leave for the next ones of their files, for as long as the window is open. It follows files that move. */
export function createLeftBehind<Left>() {
  const left = new Map<string, Left>()
  followMovedFiles((moved) => {
    for (const [hostPath, own] of Array.from(left)) {
      const now = pathAfter(moved, hostPath)
      if (now === undefined) continue
      left.delete(hostPath)
      left.set(now, own)
    }
  })
  return {
    leave: (hostPath: string, own: Left): void => void left.set(hostPath, own),
    take(hostPath: string): Left | undefined {
      const own = left.get(hostPath)
      left.delete(hostPath)
      return own
    },
  }
}
