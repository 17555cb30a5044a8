import path from 'node:path'
import { stripVTControlCharacters } from 'node:util'
import { openOwnFileToRead } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { collapseProgress } from '../../output/filter-shell-output.ts'
import type { BoundedLogWriter } from './bounded-log-writer.ts'

const TAIL_BYTES = 16 * 1024

type Output = {
  chatId: ChatId
  /** Missing for a command of an earlier run. */
  log?: Pick<BoundedLogWriter, 'endOfMissing'>
  /** Relative to the chat's work folder. */
  logFilePath: string
}

/** The last lines that a background process wrote, even if its log is full and no longer takes any. */
export async function readLatestOutput({ chatId, log, logFilePath }: Output): Promise<string> {
  return fromNextLine(readable(log?.endOfMissing ?? '')) || readLogTail(chatId, logFilePath)
}

/** The last lines of a log, without color codes. */
async function readLogTail(chatId: ChatId, logFilePath: string): Promise<string> {
  const folder = workDir(chatId)
  const log = await openOwnFileToRead({ file: path.join(folder, logFilePath), folder })
  try {
    const { size } = await log.stat()
    const start = Math.max(0, size - TAIL_BYTES)
    const { buffer, bytesRead } = await log.read({ buffer: Buffer.alloc(size - start), position: start })
    const text = readable(buffer.toString('utf8', 0, bytesRead))
    return start > 0 ? fromNextLine(text) : text
  } finally {
    await log.close()
  }
}

const readable = (text: string) => collapseProgress(stripVTControlCharacters(text))
/** Also avoids a split character. */
const fromNextLine = (text: string) => text.slice(text.indexOf('\n') + 1)
