import path from 'node:path'
import { nameVariants } from '@tesselwick/shared/name-variants.ts'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import type { Where } from '../stored-paths.ts'

// Where the files went that tasks of 1.x had handed the person. The chats' messages name them by their old places.

const movedOutputsFile = (machineDir: string) => path.join(machineDir, 'moved-outputs.json')

const recordIn = (value: unknown) => (typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {})

export type MovedOutput = {
  chat: string
  /** As messages name it: `output/report.pdf`. */
  name: string
  to: string
}
export function recordMovedOutputs(machineDir: string, moved: readonly MovedOutput[]): void {
  updateJsonRecordSync(movedOutputsFile(machineDir), (held) => {
    const changed: Record<string, Record<string, unknown>> = {}
    for (const { chat, name, to } of moved) (changed[chat] ??= { ...recordIn(held[chat]) })[name] = to
    return changed
  })
}

/** They lie in the workspace, and go where it goes. Answers lines for the log. */
export function rewriteMovedOutputs(machineDir: string, where: Where): string[] {
  const file = movedOutputsFile(machineDir)
  if (readJsonRecordSync(file).kind !== 'read') return []
  let count = 0
  const moved = (place: unknown) => {
    const now = typeof place === 'string' ? where(place) : place
    if (now !== place) count++
    return now
  }
  try {
    updateJsonRecordSync(file, (held) => {
      const chats = Object.entries(held).map(([chat, outputs]) => [
        chat,
        Object.fromEntries(Object.entries(recordIn(outputs)).map(([name, place]) => [name, moved(place)])),
      ])
      return count ? (Object.fromEntries(chats) as typeof held) : undefined
    })
    return count ? [`wrote ${count} path(s) where they went in ${file}`] : []
  } catch (error) {
    return [`left ${file} as it is (${String(error)})`]
  }
}

type Asked = {
  chatId: string
  machineDir: string
  /** In the chat's work folder, with `/` between the names. */
  relative: string
}
/** Where a file is now that a task handed over, or something in a folder that it did. */
export function movedOutputOf({ chatId, machineDir, relative }: Asked): string | undefined {
  const [first, name, ...rest] = relative.split('/')
  if (first !== 'output' || !name || rest.includes('..')) return undefined
  const read = readJsonRecordSync(movedOutputsFile(machineDir))
  const held = read.kind === 'read' && Object.hasOwn(read.record, chatId) ? recordIn(read.record[chatId]) : {}
  const known = [name, ...nameVariants(name)].map((spelled) => `${first}/${spelled}`).find((output) => Object.hasOwn(held, output))
  const place = known === undefined ? undefined : held[known]
  return typeof place === 'string' ? path.join(place, ...rest) : undefined
}
