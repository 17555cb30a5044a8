import { fstatSync, readlinkSync } from 'node:fs'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { NativeReach } from '../../../base/call-context.ts'
import { accessBy } from '../held-places.ts'

// A file that was opened outside the sandbox keeps what it may there: a program that gets it as its input opens it
// again by the name /dev/stdin, this time to write, past the mount by which its sandbox only reads it.

/**
 * What starts a program inside whose input is a file that is opened there, by what the sandbox lets it do, or whose errors go where its output
 * goes; nothing for all others.
 */
export function startingInside({
  input,
  joinsErrors = false,
}: {
  input?: string | undefined
  joinsErrors?: boolean | undefined
}): string[] {
  if (input === undefined && !joinsErrors) return []
  return ['/bin/sh', '-c', `exec "$@"${input === undefined ? '' : ' <"$0"'}${joinsErrors ? ' 2>&1' : ''}`, input ?? 'sh']
}

/** The path of an open file that a program of this reach may read and not change; nothing for pipes and its own files. */
export function readOnlyFile(descriptor: number, { rules, temp }: NativeReach): string | undefined {
  const stats = fstatSync(descriptor)
  // Without a name it is a copy that was made for this program.
  if (!stats.isFile() || stats.nlink === 0) return undefined
  const file = readlinkSync(`/proc/self/fd/${descriptor}`)
  return (temp && isAtOrIn(temp.folder, file)) || accessBy(rules, file) === 'write' ? undefined : file
}
