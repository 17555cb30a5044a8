import path from 'node:path'
import type { ShellFileSystem } from '../contracts.ts'
import { wrapCalls } from './wrap-calls.ts'

/**
 * Hears what a file held before the agent first wrote it, nothing for what was no file; answers whether it takes more. `mode` are the
 * file's permissions then, from whoever tells of it only afterwards.
 */
export type KeepOriginal = (bytes: Uint8Array | undefined, hostPath: string, mode?: number) => Promise<boolean>

/** Larger files are not kept. */
const MAX_ORIGINAL_BYTES = 10 * 1024 * 1024

const TARGETS: Partial<Record<keyof ShellFileSystem, number>> = { writeFile: 0, appendFile: 0, cp: 1, mv: 1 }

/** Hands over a file's old contents before the first write to it, read by the same rules as the write. Never fails a write. */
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

  async function keepBefore(from: string | undefined, to: string) {
    try {
      const isFolder = from !== undefined && (await delegate.exists(to)) && (await delegate.stat(to)).isDirectory
      const target = isFolder ? path.posix.join(to, path.posix.basename(from)) : to
      const hostPath = hostPathOf(target)
      if (seen.has(hostPath)) return
      seen.add(hostPath)
      takesMore = await keep(await contentOf(target), hostPath)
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
      if (target === undefined || !takesMore) return run()
      return keepBefore(target === 0 ? undefined : String(args[0]), String(args[target])).then(() => run())
    },
  })
}
