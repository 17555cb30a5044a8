import { constants } from 'node:fs'
import path from 'node:path'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { openOwnFile } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { CHAT_FOLDER_NAMES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { readdirSync } from '../../../base/files/own-data.ts'

type OpenedLog = {
  /** `bg_N`, which is also the name of the log. */
  id: string
  descriptor: number
  /** Relative to the chat's work folder, with forward slashes. */
  logFilePath: string
}

/** How many names to try. Others may have put files there that take them. */
const MAX_TRIES = 1000
/** The next number for each folder of tool output that this process has used. */
const nextIdByFolder = new Map<string, number>()

/**
 * Takes the chat's next id and creates its log. The agent's programs can write in this folder and can guess the next name. So an existing
 * file is never opened; the next id is tried instead.
 */
export function openLogFile(chatId: ChatId): Result<OpenedLog> {
  try {
    const folder = workDir(chatId)
    for (let tries = 1; ; tries++) {
      const id = allocateId(path.join(folder, CHAT_FOLDER_NAMES.toolOutput))
      const logFilePath = `${CHAT_FOLDER_NAMES.toolOutput}/${id}.log`
      try {
        const flags = constants.O_RDWR | constants.O_CREAT | constants.O_EXCL
        return ok({ id, logFilePath, descriptor: openOwnFile({ file: path.join(folder, logFilePath), flags, folder, make: true }) })
      } catch (error) {
        if (codeOf(error) !== 'EEXIST' || tries === MAX_TRIES) throw error
      }
    }
  } catch (error) {
    const message = messageOf(error)
    return fail(new Error(`Could not open a log file for the background process: ${message}`, { cause: error }))
  }
}

/** Continues the numbers after a restart, since older messages refer to existing logs. */
function allocateId(folder: string) {
  const next = nextIdByFolder.get(folder) ?? highestNumberIn(folder) + 1
  nextIdByFolder.set(folder, next + 1)
  return `bg_${next}`
}

function highestNumberIn(folder: string) {
  try {
    // Limited to nine digits: a planted file with a huge number would stop the counting.
    return Math.max(0, ...readdirSync(folder).map((name) => Number(/^bg_(\d{1,9})\.log$/.exec(name)?.[1] ?? 0)))
  } catch {
    // The folder doesn't exist yet or can't be listed. Names that are taken are skipped later.
    return 0
  }
}
