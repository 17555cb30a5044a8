import { statfs } from 'node:fs/promises'

/** What disks are being asked now, by folder. */
const asked = new Map<string, Promise<void>>()

/**
 * Resolves once the disk of a folder answers, which usually takes microseconds. Wait for this right before synchronous calls there: a network
 * disk whose server is gone would hold up the whole app until it is back. Asks for the disk's room, because systems remember what they know
 * of a folder and don't ask the server for it again. Whoever waits for the same folder shares one question, so that only one thread waits.
 */
export function untilDiskAnswers(folder: string): Promise<void> {
  const answer =
    asked.get(folder) ??
    statfs(folder).then(
      () => void asked.delete(folder),
      // The folder is gone, which the next call will find out.
      () => void asked.delete(folder),
    )
  asked.set(folder, answer)
  return answer
}
