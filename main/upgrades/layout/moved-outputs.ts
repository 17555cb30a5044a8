import path from 'node:path'
import { nameVariants } from '@tesselwick/shared/name-variants.ts'
import { resolvePathWithinChatDir } from '@tesselwick/workspace/lib/chats/paths/stored-path.ts'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'

// Where the files went that tasks of 1.x had handed the person. The chats' messages name them by their old places. The record lies with
// the workspace and names places in it: it holds on other computers too, and wherever the workspace is moved.

const movedOutputsFile = (rootDir: string) => path.join(workspaceLayout(rootDir).setAsideDir, 'moved-outputs.json')

const recordIn = (value: unknown) => (typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {})

export type MovedOutput = {
  chat: string
  /** As messages name it: `output/report.pdf`. */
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
  /** In the chat's work folder, with `/` between the names. */
  relative: string
  rootDir: string
}
/** Where a file is now that a task handed over, or something in a folder that it did. */
export function movedOutputOf({ chatId, relative, rootDir }: Asked): string | undefined {
  const [first, name, ...rest] = relative.split('/')
  if (first !== 'output' || !name || rest.includes('..')) return undefined
  const read = readJsonRecordSync(movedOutputsFile(rootDir))
  const held = read.kind === 'read' && Object.hasOwn(read.record, chatId) ? recordIn(read.record[chatId]) : {}
  const known = [name, ...nameVariants(name)].map((spelled) => `${first}/${spelled}`).find((output) => Object.hasOwn(held, output))
  const place = known === undefined ? undefined : held[known]
  // Other computers write in the workspace too.
  return typeof place === 'string' ? resolvePathWithinChatDir({ dir: rootDir, filePath: path.join(place, ...rest) }) : undefined
}
