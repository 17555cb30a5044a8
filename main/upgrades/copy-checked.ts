import { lstatSync } from 'node:fs'
import path from 'node:path'
import { copyTree, isCopyOf, type LeftBehind } from '../files/finder-placing/trees.ts'

/**
 * Copies a file or folder with everything that can be read. After an interruption, call it again to copy the rest. Throws the disk's
 * errors, and keeps what has been copied so far. Calls `onLeft` for each thing in a folder that can't be copied; without it, that is an
 * error too. Sockets and pipes are useless in another place.
 */
export function copyChecked(source: string | Buffer, target: string | Buffer, onLeft?: (left: LeftBehind) => void): void {
  for (const left of copyTree({ again: true, from: source, to: target })) {
    if (left.code === 'ENOTSUP') continue
    if (!onLeft) throw new UncopiedError(left.code, path.join(source.toString(), Buffer.from(left.at, 'latin1').toString()))
    onLeft(left)
  }
}

/** Something in a folder can't be copied, and so nothing of it was moved. */
export class UncopiedError extends Error {
  readonly code: string
  readonly path: string
  constructor(code: string, at: string) {
    super(`could not read ${at}`)
    this.code = code
    this.path = at
  }
}

/** Whether the target is a complete copy of this file on another disk. */
export function isCopyElsewhere(source: string | Buffer, target: string | Buffer): boolean {
  const there = lstatSync(target, { throwIfNoEntry: false })
  return there !== undefined && there.dev !== lstatSync(source).dev && isCopyOf(source, target)
}
