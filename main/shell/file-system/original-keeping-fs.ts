import path from 'node:path'
import type { ShellFileSystem } from '../contracts.ts'
import { wrapCalls } from './wrap-calls.ts'

/** What is known of a place besides the bytes that it held. */
export type StepAt = {
  /** A file's permissions then, from whoever tells of it only afterwards. */
  mode?: number
  /** What is moved there, or what a program has moved, all at once. */
  moves?: readonly { from: string; to: string }[]
  /** Told only afterwards, as of programs: what had been there. `part` is said of a folder in which not all could be looked at. */
  was?: 'nothing' | 'file' | 'part'
}

/**
 * Hears what an agent's step does to a place on the disk, with what the file there held before its first write: nothing for what was no
 * file, or can't be kept. Answers whether it takes more of such bytes; it hears of every place all the same.
 */
export type KeepOriginal = (bytes: Uint8Array | undefined, hostPath: string, step?: StepAt) => Promise<boolean>

/** Larger files are not kept. */
const MAX_ORIGINAL_BYTES = 10 * 1024 * 1024

const TARGETS: Partial<Record<keyof ShellFileSystem, number>> = {
  appendFile: 0,
  cp: 1,
  createExclusive: 0,
  mkdir: 0,
  mv: 1,
  rm: 0,
  symlink: 1,
  writeFile: 0,
}

/** Tells of each step before it is done, with a file's old contents, read by the same rules as the write. Never fails a write. */
export function originalKeepingFs({
  delegate,
  hostPathOf,
  keep,
}: {
  delegate: ShellFileSystem
  hostPathOf: (path: string) => string
  keep: KeepOriginal
}): ShellFileSystem {
  const seen = new Set<string>()
  let takesMore = true

  async function keepBefore(name: keyof ShellFileSystem, from: string | undefined, to: string) {
    try {
      const isInto = from !== undefined && (await delegate.exists(to)) && (await delegate.stat(to)).isDirectory
      const target = isInto ? path.posix.join(to, path.posix.basename(from)) : to
      const hostPath = hostPathOf(target)
      const moved = name === 'mv' && from !== undefined ? hostPathOf(from) : undefined
      if (seen.has(hostPath) && moved === undefined) return
      const bytes = takesMore && !seen.has(hostPath) ? await contentOf(target) : undefined
      seen.add(hostPath)
      takesMore = await keep(bytes, hostPath, moved === undefined ? undefined : { moves: [{ from: moved, to: hostPath }] })
      // Whatever takes its place, or its name, is another thing.
      if (name === 'mv' || name === 'rm') seen.clear()
    } catch {
      // The file goes without its old version; the write is what was asked for.
    }
  }

  async function contentOf(target: string) {
    if (!(await delegate.exists(target))) return undefined
    const { isFile, size } = await delegate.lstat(target)
    return isFile && size <= MAX_ORIGINAL_BYTES ? delegate.readFileBuffer(target) : undefined
  }

  return wrapCalls(delegate, {
    around: ({ args, name, run }) => {
      const target = TARGETS[name]
      if (target === undefined) return run()
      const from = name === 'cp' || name === 'mv' ? String(args[0]) : undefined
      return keepBefore(name, from, String(args[target])).then(() => run())
    },
  })
}
