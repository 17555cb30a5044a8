import { existsSync, realpathSync, statSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { pathOutOfSandbox } from '../../paths/sandbox-paths.ts'

type Search = {
  /** The chat's folders, where they really are. */
  folders: readonly string[]
  hostCwd: string
  /** Whether the rules refuse a path of the computer. */
  isClosed: (hostPath: string) => boolean
  readsStdin: boolean
}

/**
 * The arguments with those folders of the chat added that lie past a closed one. The sandbox lets a program pass
 * through such a folder and not list it, so that a search started above finds less, and says nothing where its
 * complaints are thrown away. What is a path shows on the disk, so no list of ripgrep's options is kept here.
 */
export function withFoldersPastClosedOnes(args: readonly string[], { folders, hostCwd, isClosed, readsStdin }: Search): string[] {
  const words = wordsOf(args)
  const placeOf = (word: string) => pathOutOfSandbox(path.resolve(hostCwd, word))
  const onDisk = words.filter((word) => word !== '' && existsSync(placeOf(word)))
  // It may well be what is searched for, and a path beside it would end the search of the working folder.
  if (onDisk.length === 1 && onDisk[0] === words[0]) return [...args]
  if (onDisk.length === 0 && readsStdin) return [...args]
  const walks = onDisk.length === 0 ? [realPath(hostCwd) ?? hostCwd] : onDisk.flatMap((word) => walkAt(placeOf(word)))
  const missed = new Set(walks.flatMap((walk) => folders.filter((folder) => isPastClosed(walk, folder, isClosed))))
  return missed.size === 0 ? [...args] : [...args, ...(onDisk.length === 0 ? ['.'] : []), ...missed]
}

/** Every argument that is no option. */
export function wordsOf(args: readonly string[]): string[] {
  const end = args.indexOf('--')
  const before = (end < 0 ? args : args.slice(0, end)).filter((arg) => !arg.startsWith('-'))
  return end < 0 ? before : [...before, ...args.slice(end + 1)]
}

function walkAt(hostPath: string): string[] {
  const real = realPath(hostPath)
  return real !== undefined && statSync(real, { throwIfNoEntry: false })?.isDirectory() ? [real] : []
}

function realPath(hostPath: string): string | undefined {
  try {
    return realpathSync.native(hostPath)
  } catch {
    // Gone, or not to be looked at: no walk begins there.
    return undefined
  }
}

function isPastClosed(walk: string, folder: string, isClosed: (hostPath: string) => boolean): boolean {
  if (!isAtOrIn(walk, folder)) return false
  for (let between = path.dirname(folder); between !== walk && isAtOrIn(walk, between); between = path.dirname(between))
    if (isClosed(between)) return true
  return false
}
