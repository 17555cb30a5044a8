import { closeSync, constants, fstatSync } from 'node:fs'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { NO_FOLLOW, NO_WAIT } from '@tesselwick/workspace/lib/files/own-file.ts'
import { reachOf } from '../../permissions/rules/reach.ts'
import type { Layout, ShellFileSystem } from '../contracts.ts'
import { ownChanges } from '../changes/own-changes.ts'
import { fileError } from '../file-system/file-error.ts'
import { atPlace } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { openSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { hostPathIn, linkTargetMapper } from '../paths/layout.ts'

type FileUse = 'read' | 'write' | 'append'
/** Opens a file to which a command's input or output is redirected. */
export type OpenFile = (shellPath: string, use: FileUse) => Promise<number>
/** Call this once a command has ended that wrote to such a file, before the next one can move it. */
export type Wrote = (shellPath: string) => Promise<void>

const FLAGS: Record<FileUse, number> = {
  read: constants.O_RDONLY,
  write: constants.O_WRONLY | constants.O_TRUNC,
  append: constants.O_WRONLY | constants.O_APPEND,
}

/**
 * Opens files for a chat's programs under the chat's rules. A program can then write gigabytes directly, without passing them through
 * memory.
 */
export function fileOpener(layout: Layout, fs: ShellFileSystem): { openFile: OpenFile; wrote: Wrote } {
  const openFile: OpenFile = async (given, use) => {
    const operation = use === 'read' ? 'read' : 'write'
    const hostPath = hostPathIn(layout, given)
    const isOpen = (real: string) => reachOf(layout.rules, real, operation).level === 'allow'
    // The shell's own disk creates the file, keeps its old content, and explains a refusal by the rules.
    if (use !== 'read') await fs.appendFile(given, '')
    else if (!isOpen(hostPath)) await fs.readFileBuffer(given)
    const judge = (real: string) => {
      if (!isOpen(real)) throw fileError('EACCES', 'open', given)
    }
    judge(hostPath)
    return atPlace(hostPath, { follow: true, judge, meant: linkTargetMapper(layout) }, async ({ at }) => {
      const descriptor = openSync(at, FLAGS[use] | NO_FOLLOW | NO_WAIT)
      if (fstatSync(descriptor).isFile()) return descriptor
      closeSync(descriptor)
      throw fileError('EISDIR', 'open', given)
    })
  }
  // The system reports nothing of what a program writes to a file that it was given open.
  const wrote: Wrote = async (given) => {
    const changes = ownChanges()
    if (!changes) return
    const at = { follow: true, judge: () => {}, meant: linkTargetMapper(layout) }
    // It may be gone by now.
    await atPlace(hostPathIn(layout, given), at, async (place) => changes.leaves(place)).catch(() => {})
  }
  return { openFile, wrote }
}

/** The reason as a shell would print it. */
export function whyNotOpened(error: unknown): string {
  const message = messageOf(error)
  const reason = /^E[A-Z]+: ([^,]+)/.exec(message)?.[1] ?? message
  return reason.charAt(0).toUpperCase() + reason.slice(1)
}
