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

const FLAGS: Record<FileUse, number> = {
  read: constants.O_RDONLY,
  write: constants.O_WRONLY | constants.O_TRUNC,
  append: constants.O_WRONLY | constants.O_APPEND,
}

/**
 * Opens files for a chat's programs under the chat's rules. A program can then write gigabytes directly, without passing them through
 * memory. `wrote` is called once the command has ended.
 */
export function fileOpener(layout: Layout, fs: ShellFileSystem): { openFile: OpenFile; wrote: () => Promise<void> } {
  const written = new Set<string>()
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
    return atPlace(hostPath, { follow: true, judge, meant: linkTargetMapper(layout) }, async ({ at, real }) => {
      // The system reports nothing of what a program writes to a file that it was given open.
      if (use !== 'read') written.add(real)
      const descriptor = openSync(at, FLAGS[use] | NO_FOLLOW | NO_WAIT)
      if (fstatSync(descriptor).isFile()) return descriptor
      closeSync(descriptor)
      throw fileError('EISDIR', 'open', given)
    })
  }
  const wrote = async () => {
    const changes = ownChanges()
    const leave = (file: string) => atPlace(file, { follow: false, judge: () => {} }, async (place) => changes?.leaves(place))
    // It may be gone by now.
    if (changes) for (const file of written) await leave(file).catch(() => {})
  }
  return { openFile, wrote }
}

/** The reason as a shell would print it. */
export function whyNotOpened(error: unknown): string {
  const message = messageOf(error)
  const reason = /^E[A-Z]+: ([^,]+)/.exec(message)?.[1] ?? message
  return reason.charAt(0).toUpperCase() + reason.slice(1)
}
