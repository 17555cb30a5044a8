/** Enough for all files that a person edits at the same time. */
const REMEMBERED = 200
const versions = new Set<string>()
let channel: BroadcastChannel | undefined

function remember(version: string) {
  versions.delete(version)
  versions.add(version)
  const [oldest] = versions
  if (versions.size > REMEMBERED) versions.delete(oldest)
}

/** Tells this window what editors in other windows save. */
export function followOwnWrites(): void {
  if (channel) return
  channel = new BroadcastChannel('own-file-writes')
  channel.addEventListener('message', ({ data }) => typeof data === 'string' && remember(data))
}

/** Records a text that an editor of this app has saved. */
export function noteOwnWrite(version: string): void {
  remember(version)
  channel?.postMessage(version)
}

/**
 * Whether an editor of this app has saved this text, and not before another one. If so, that editor had seen the file's latest version. A program that
 * writes back what it read some time ago had not.
 */
export function isOwnWrite(version: string, last?: string): boolean {
  const saved = [...versions]
  return saved.indexOf(version) > (last === undefined ? -1 : saved.indexOf(last))
}
