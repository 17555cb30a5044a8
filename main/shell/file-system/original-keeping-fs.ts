import path from 'node:path'
import type { JudgedFile } from '@tesselwick/workspace/lib/files/judged-file.ts'
import type { ShellFileSystem } from '../contracts.ts'
import { withShownPath } from './file-error.ts'
import { wrapCalls } from './wrap-calls.ts'

/** What is known about a place besides its previous bytes. */
export type StepAt = {
  /** Reports only that the announced moves are done. */
  isDone?: true
  /** The file's earlier permissions, if the change is reported only afterwards. */
  mode?: number
  /** The change may be somebody else's, or was made after the turn had ended. So the turn doesn't claim it. */
  isUnclaimed?: boolean
  /** Nothing names the place, so another program may have made the change while the turn's program ran. */
  isUnsure?: boolean
  /** When the program started, in milliseconds. What other chats claim since then is theirs. */
  since?: number
  /** Set if the person has put something else there since the change: null if the change left nothing there, otherwise empty. */
  left?: '' | null | undefined
  /** Where a file that a program has changed is now, if it was moved as well, perhaps with its folder. */
  now?: string | undefined
  /** Rejects if the old content can't be kept. For a write that can still be refused. */
  mustKeep?: true
  /** What is moved there, or everything that a program has moved. */
  moves?: readonly { from: string; to: string }[]
  /**
   * Set if the change is reported only afterwards, as for programs: what was there before. `part` stands for a folder that couldn't be
   * checked completely.
   */
  was?: 'nothing' | 'file' | 'part'
}

/**
 * What a file held. If it is large, `file` leads to exactly that content: it is open, or in the app's own folders. `spare` is a name of it that
 * is about to go, so that the file itself can become the copy.
 */
export type OldContent = Uint8Array | { file: string; spare?: string }

/**
 * Called for each change that an agent makes to a place on the disk. The first write of a file comes with its old content, or without if
 * there was no file or it can't be read. So does a later one if something else has written to the file in the meantime. Returns whether to
 * pass more old content. Changes are reported in any case, and moves a second time once they are done.
 */
export type KeepOriginal = (content: OldContent | undefined, hostPath: string, step?: StepAt) => Promise<boolean>

/** How much is kept of what one reply changes. Files larger than `ofOne` aren't read, but copied where they are, if there is room. */
export const MOST_KEPT = { files: 20_000, bytes: 100 * 1024 * 1024, ofOne: 10 * 1024 * 1024 }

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
/** If their target is a link, these change the file that it leads to. */
const FOLLOWS_LINKS: ReadonlySet<string> = new Set(['appendFile', 'cp', 'writeFile'])

/**
 * Reports each change before it is made, with the file's old content. That is read under the same rules as the write. A write fails only if
 * it would overwrite a large file of which no copy can be made.
 */
export function originalKeepingFs({
  delegate,
  hostPathOf,
  keep,
  openFile,
}: {
  delegate: ShellFileSystem
  hostPathOf: (path: string) => string
  keep: KeepOriginal
  /** Under the same rules. */
  openFile: (path: string) => Promise<JudgedFile>
}): ShellFileSystem {
  /** How the last write left each file. */
  const written = new Map<string, string>()
  let takesMore = true

  async function keepBefore(name: keyof ShellFileSystem, from: string | undefined, to: string) {
    let mustKeep = false
    try {
      // Nothing changes then. Announcing the folder would make what programs change in it look announced, too.
      if (name === 'mkdir' && (await delegate.exists(to))) return undefined
      const isInto = from !== undefined && (await delegate.exists(to)) && (await delegate.stat(to)).isDirectory
      const named = isInto ? path.posix.join(to, path.posix.basename(from)) : to
      const target = FOLLOWS_LINKS.has(name) && (await isLink(named)) ? await delegate.realpath(named) : named
      const hostPath = hostPathOf(target)
      const moved = name === 'mv' && from !== undefined ? hostPathOf(from) : undefined
      const moves = moved === undefined ? undefined : [{ from: moved, to: hostPath }]
      const isKnown = written.has(hostPath) && written.get(hostPath) === (await stampOf(target))
      if (isKnown && !moves) return undefined
      const size = isKnown ? undefined : await sizeOf(target)
      await using large = size !== undefined && size > MOST_KEPT.ofOne ? await openFile(target) : undefined
      const content = large ? { file: large.at } : size !== undefined && takesMore ? await delegate.readFileBuffer(target) : undefined
      // What is removed makes room, and mostly is in the trash.
      mustKeep = large !== undefined && name !== 'mv' && name !== 'rm'
      takesMore = await keep(content, hostPath, { ...(moves && { moves }), ...(mustKeep && { mustKeep }) })
      // Whatever gets this name next is another thing.
      if (name === 'mv' || name === 'rm') written.clear()
      // The move is done, so a failure here must not make it look failed.
      if (moves) return () => keep(undefined, hostPath, { isDone: true, moves }).catch(() => false)
      if (name !== 'rm') return async () => void written.set(hostPath, await stampOf(target))
    } catch (error) {
      if (mustKeep) throw withShownPath(error, 'open', to)
      // The old version is lost, but the write is what was asked for.
    }
    return undefined
  }

  const isLink = (target: string) =>
    delegate.lstat(target).then(
      ({ isSymbolicLink }) => isSymbolicLink,
      () => false,
    )

  const stampOf = (target: string) =>
    delegate.lstat(target).then(
      ({ mtime, size }) => `${mtime.getTime()} ${size}`,
      () => 'nothing',
    )

  async function sizeOf(target: string): Promise<number | undefined> {
    if (!(await delegate.exists(target))) return undefined
    const { isFile, size } = await delegate.lstat(target)
    return isFile ? size : undefined
  }

  return wrapCalls(delegate, {
    around: ({ args, name, run }) => {
      const target = TARGETS[name]
      if (target === undefined) return run()
      const from = name === 'cp' || name === 'mv' ? String(args[0]) : undefined
      return keepBefore(name, from, String(args[target])).then(async (after) => {
        const answer = await run()
        await after?.()
        return answer
      })
    },
  })
}
