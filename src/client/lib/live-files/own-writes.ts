/** Enough for the files that a person edits at one time. */
const REMEMBERED = 200
const versions = new Set<string>()
let channel: BroadcastChannel | undefined

function remember(version: string) {
  versions.delete(version)
  versions.add(version)
  const [oldest] = versions
  if (versions.size > REMEMBERED) versions.delete(oldest)
}

/** Has this window hear of what editors in other windows save. */
export function hearOwnWrites(): void {
  if (channel) return
  channel = new BroadcastChannel('own-file-writes')
  channel.addEventListener('message', ({ data }) => typeof data === 'string' && remember(data))
}

/** Notes a text that an editor of this app saved. */
export function noteOwnWrite(version: string): void {
  remember(version)
  channel?.postMessage(version)
}

/** Whether a text was saved by an editor of this app, and so by somebody who had seen the file's latest one. */
export const isOwnWrite = (version: string): boolean => versions.has(version)
