import { existsSync, statSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { pathOutOfSandbox } from '../../paths/sandbox-paths.ts'
import { realPathOf } from '../../../base/files/real-path.ts'

type Search = {
  /** The real paths of the chat's folders. */
  folders: readonly string[]
  hostCwd: string
  /** Whether the rules refuse a host path. */
  isClosed: (hostPath: string) => boolean
  readsStdin: boolean
}

/**
 * Adds those of the chat's folders that are behind a closed one. The sandbox lets a program pass through a closed folder but not list it.
 * So a search that starts above would miss them, without a message if errors are discarded. Paths are recognized by their existence on
 * disk, so no list of ripgrep's options is needed here.
 */
export function withFoldersPastClosedOnes(args: readonly string[], { folders, hostCwd, isClosed, readsStdin }: Search): string[] {
  const words = operandsOf(args)
  const placeOf = (word: string) => pathOutOfSandbox(path.resolve(hostCwd, word))
  const onDisk = words.filter((word) => word !== '' && existsSync(placeOf(word)))
  // This word is probably the search text. Adding a path after it would keep ripgrep from searching the working folder.
  if (onDisk.length === 1 && onDisk[0] === words[0]) return [...args]
  if (onDisk.length === 0 && readsStdin) return [...args]
  const walks = onDisk.length === 0 ? [realPathOf(hostCwd) ?? hostCwd] : onDisk.flatMap((word) => walkAt(placeOf(word)))
  const missed = new Set(walks.flatMap((walk) => folders.filter((folder) => isPastClosed(walk, folder, isClosed))))
  return missed.size === 0 ? [...args] : [...args, ...(onDisk.length === 0 ? ['.'] : []), ...missed]
}

/** All arguments that aren't options. */
export function operandsOf(args: readonly string[]): string[] {
  const end = args.indexOf('--')
  const before = (end < 0 ? args : args.slice(0, end)).filter((arg) => !arg.startsWith('-'))
  return end < 0 ? before : [...before, ...args.slice(end + 1)]
}

function walkAt(hostPath: string): string[] {
  const real = realPathOf(hostPath)
  return real !== undefined && statSync(real, { throwIfNoEntry: false })?.isDirectory() ? [real] : []
}

function isPastClosed(walk: string, folder: string, isClosed: (hostPath: string) => boolean): boolean {
  if (!isAtOrIn(walk, folder)) return false
  for (let between = path.dirname(folder); between !== walk && isAtOrIn(walk, between); between = path.dirname(between))
    if (isClosed(between)) return true
  return false
}
