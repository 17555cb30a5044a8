import path from 'node:path'
import { nameVariants } from '@tesselwick/shared/name-variants.ts'
import { resolvePathWithinChatDir } from '@tesselwick/workspace/lib/chats/paths/stored-path.ts'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'

// Records where the files went that tasks of version 1 gave to the person, because the chats' messages still use their old paths. The
// record is stored in the workspace with relative paths, so it stays valid on other computers and after a move.

const movedOutputsFile = (rootDir: string) => path.join(workspaceLayout(rootDir).setAsideDir, 'moved-outputs.json')

const recordIn = (value: unknown) => (typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {})

export type MovedOutput = {
  chat: string
  /** The path in messages, such as `output/report.pdf`. */
  name: string
  to: string
}
export function recordMovedOutputs(rootDir: string, moved: readonly MovedOutput[]): void {
  updateJsonRecordSync(movedOutputsFile(rootDir), (held) => {
    const changed: Record<string, Record<string, unknown>> = {}
    for (const { chat, name, to } of moved)
      (changed[chat] ??= { ...recordIn(held[chat]) })[name] = path.relative(rootDir, to).replaceAll(path.sep, '/')
    return changed
  })
}

type Asked = {
  chatId: string
  /** Relative to the chat's work folder, with `/` as separator. */
  relative: string
  rootDir: string
}
/** Returns where a file is now that a task gave to the person, or that is in a folder that it gave. */
export function movedOutputOf({ chatId, relative, rootDir }: Asked): string | undefined {
  const [first, name, ...rest] = relative.split('/')
  if (first !== 'output' || !name || rest.includes('..')) return undefined
  const read = readJsonRecordSync(movedOutputsFile(rootDir))
  const held = read.kind === 'read' && Object.hasOwn(read.record, chatId) ? recordIn(read.record[chatId]) : {}
  const known = [name, ...nameVariants(name)].map((spelled) => `${first}/${spelled}`).find((output) => Object.hasOwn(held, output))
  const place = known === undefined ? undefined : held[known]
  // Check the path, because other computers can write in the workspace.
  return typeof place === 'string' ? resolvePathWithinChatDir({ dir: rootDir, filePath: path.join(place, ...rest) }) : undefined
}
