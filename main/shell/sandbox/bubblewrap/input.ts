import { fstatSync, readlinkSync } from 'node:fs'
import type { NativeReach } from '../../../base/call-context.ts'
import { accessBy } from '../held-places.ts'

// A file that was opened outside the sandbox keeps what it may there: a program that gets it as its input opens it
// again by the name /dev/stdin, this time to write, past the mount by which its sandbox only reads it.

/** Starts a program whose input is the file named first, opened by what the sandbox lets it do. */
export const OPENING_INPUT = ['/bin/sh', '-c', 'exec "$@" <"$0"']

/** The path of an open file that a program of this reach may read and not change; nothing for pipes and its own files. */
export function readOnlyFile(descriptor: number, { rules }: NativeReach): string | undefined {
  const stats = fstatSync(descriptor)
  // Without a name it is a copy that was made for this program.
  if (!stats.isFile() || stats.nlink === 0) return undefined
  const file = readlinkSync(`/proc/self/fd/${descriptor}`)
  return accessBy(rules, file) === 'write' ? undefined : file
}
