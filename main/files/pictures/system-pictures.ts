import path from 'node:path'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { handOverFolder } from '../../base/files/hand-over-folder.ts'
import { readdir, readFile, rm } from '../../base/files/own-data.ts'
import type { Size } from './scaling/picture-jobs.ts'

/** The system's own picture of a file or a package, in any size; undefined if it has none. */
export type SystemPictures = (at: string, box: Size) => Promise<Uint8Array | undefined>

const LIMIT_MS = 15_000

/** Uses a program of macOS. Linux and Windows have none. */
export function createSystemPictures(platform: NodeJS.Platform, run: RunProgram): SystemPictures {
  if (platform !== 'darwin') return async () => undefined
  return async (at, { height, width }) => {
    const folder = await handOverFolder()
    try {
      await run('/usr/bin/qlmanage', ['-t', '-s', String(Math.max(width, height)), '-o', folder, at], { timeoutMs: LIMIT_MS })
      const [drawn] = await readdir(folder)
      return drawn === undefined ? undefined : await readFile(path.join(folder, drawn))
    } finally {
      await rm(folder, { force: true, recursive: true })
    }
  }
}

/** macOS asks the person before an app may look into another app's data. */
export const isInMacosAppContainer = (at: string, { home, platform }: { home: string; platform: NodeJS.Platform }): boolean =>
  platform === 'darwin' && ['Containers', 'Group Containers'].some((name) => isBelow(`${home}/Library/${name}`, at, platform))
