import path from 'node:path'
import { stripVTControlCharacters } from 'node:util'
import { openOwnFileToRead } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { collapseProgress } from '../../output/filter-shell-output.ts'

const TAIL_BYTES = 16 * 1024

/** The last lines that a background process wrote to its log, without color codes. */
export async function readLogTail(chatId: ChatId, logFilePath: string): Promise<string> {
  const folder = workDir(chatId)
  const log = await openOwnFileToRead({ file: path.join(folder, logFilePath), folder })
  try {
    const { size } = await log.stat()
    const start = Math.max(0, size - TAIL_BYTES)
    const { buffer, bytesRead } = await log.read({ buffer: Buffer.alloc(size - start), position: start })
    const text = collapseProgress(stripVTControlCharacters(buffer.toString('utf8', 0, bytesRead)))
    // Start at the next line, which also avoids a split character.
    return start > 0 ? text.slice(text.indexOf('\n') + 1) : text
  } finally {
    await log.close()
  }
}
