import { lstatSync } from 'node:fs'
import path from 'node:path'
import { withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { copyTree, isCopyOf } from '../files/finder-placing/trees.ts'

/**
 * Copies a file or folder with everything that can be read. After an interruption, call it again to copy the rest. Throws the disk's
 * errors, and keeps what has been copied so far. Calls `onLeft` for each thing that can't be read, with its path below the source; without
 * it, that is an error too. Sockets and pipes are useless in another place.
 */
export function copyChecked(source: string, target: string, onLeft?: (at: Buffer) => void): void {
  for (const { at, code } of copyTree({ again: true, from: source, to: target })) {
    if (code === 'ENOTSUP') continue
    const below = Buffer.from(at, 'latin1')
    if (!onLeft) throw withCode(code, `could not read ${path.join(source, below.toString())}`)
    onLeft(below)
  }
}

/** Whether the target is a complete copy of this file on another disk. */
export function isCopyElsewhere(source: string, target: string): boolean {
  const there = lstatSync(target, { throwIfNoEntry: false })
  return there !== undefined && there.dev !== lstatSync(source).dev && isCopyOf(source, target)
}
