import { closeSync, fstatSync, realpathSync, type BigIntStats } from 'node:fs'
import { NO_FOLLOW, READ_FLAGS } from '@tesselwick/workspace/lib/files/own-file.ts'
import { reachOf } from '../../../permissions/rules/reach.ts'
import type { Layout } from '../../contracts.ts'
import { atPlace, openPlace, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { openSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { classifyHostPath, resolveHostPath } from '../../paths/layout.ts'
import { shellPath } from '../../paths/spelling.ts'

/** Makes a shell path absolute, relative to its working folder. */
export type ResolveShellPath = (shellPathGiven: string) => string

type OperandFile = { layout: Layout; operand: string; platform?: NodeJS.Platform; resolvePath: ResolveShellPath }

/**
 * Opens the one file that a program outside the sandbox may read. Undefined if the rules or the file leave any doubt. The caller closes it.
 */
export async function openOperandForStdin({
  layout,
  operand,
  platform = process.platform,
  resolvePath,
}: OperandFile): Promise<number | undefined> {
  const named = operand ? resolveHostPath(layout, resolvePath(shellPath(operand, platform)))?.hostPath : undefined
  if (named === undefined || !mayRead(layout, named)) return undefined
  try {
    const real = realpathSync.native(named)
    if (platform === 'win32' && real.indexOf(':', 2) >= 0) return undefined
    if (!classifyHostPath(layout, real) || !mayRead(layout, real)) return undefined
    // From here on, a folder on the way that is swapped for a link isn't followed.
    const judge = (place: string) => {
      if (place !== real) throw new Error(`${place} is no longer ${real}`)
    }
    return await atPlace(real, { follow: false, judge }, openSure)
  } catch {
    // The file is gone, has changed or can't be opened. The program runs inside the sandbox and reports that itself.
    return undefined
  }
}

const mayRead = (layout: Layout, hostPath: string) => reachOf(layout.rules, hostPath, 'read').level === 'allow'

/** The file must have only one name. Another one could lie where the rules close it. */
const isOneFile = (stats: BigIntStats) => stats.isFile() && stats.nlink === 1n

async function openSure(place: Place): Promise<number | undefined> {
  const found = await openPlace(place, READ_FLAGS)
  try {
    const { dev, ino } = await found.stat({ bigint: true })
    const fd = openSync(place.at, READ_FLAGS | NO_FOLLOW)
    const opened = fstatSync(fd, { bigint: true })
    if (opened.dev === dev && opened.ino === ino && isOneFile(opened)) return fd
    closeSync(fd)
    return undefined
  } finally {
    await found.close()
  }
}
