import type { TrimmedChat } from '../../../../src/shared/problem-reports/reports.ts'
import { jsonSize } from './feedback-item.ts'

type Given<File> = {
  files: readonly File[]
  maxBytes: number
  maxFiles: number
  /** The places of the chat's own logs among the files, and those of its tasks', the oldest task first. */
  ownLogs: readonly number[]
  taskLogs: readonly number[]
}

/**
 * A chat's files without what is too much: the oldest tasks go first, and the chat's own records last. Files lose whole records and
 * keep their first, so that what is left still reads as a chat.
 */
export function trimmedToFit<File extends { content: string }>(given: Given<File>): { files: File[]; trimmed?: TrimmedChat } {
  const { files, maxBytes, maxFiles, ownLogs, taskLogs } = given
  const dropped = new Set(taskLogs.slice(0, Math.max(0, files.length - maxFiles)))
  const contents = new Map(files.map(({ content }, place) => [place, content]))
  let droppedRecords = Array.from(dropped).reduce((sum, place) => sum + recordsIn(files[place].content).length, 0)
  let over = files.reduce((sum, { content }, place) => sum + (dropped.has(place) ? 0 : jsonSize(content)), -maxBytes)

  for (const place of [...taskLogs, ...ownLogs]) {
    if (over <= 0) break
    if (dropped.has(place)) continue
    const [header, ...records] = recordsIn(files[place].content)
    let gone = 0
    // The line break goes with each record.
    while (over > 0 && gone < records.length) over -= jsonSize(records[gone++]) + jsonSize('\n')
    droppedRecords += gone
    if (gone) contents.set(place, [header, ...records.slice(gone), ''].join('\n'))
  }

  const kept = files.flatMap((file, place) => (dropped.has(place) ? [] : [{ ...file, content: contents.get(place) ?? file.content }]))
  return { files: kept, ...(droppedRecords > 0 && { trimmed: { droppedLogs: dropped.size, droppedRecords } }) }
}

const recordsIn = (log: string) => log.split('\n').filter(Boolean)
