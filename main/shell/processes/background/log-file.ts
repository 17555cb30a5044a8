import { constants, readdirSync } from 'node:fs'
import path from 'node:path'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { openOwnFile } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { CHAT_FOLDER_NAMES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'

type OpenedLog = {
  /** `bg_N`, which also names the log. */
  id: string
  descriptor: number
  /** Relative to the chat's work folder, with forward slashes. */
  logFilePath: string
}

/** So many names in a row may be taken by what others put there. */
const MAX_TRIES = 1000
/** The next number of each tool-output folder that this process has looked into. */
const nextIdByFolder = new Map<string, number>()

/**
 * Takes the chat's next id and makes its log. The agent's programs can write in this folder and know
 * the next name, so nothing that stands there is ever opened: the id after it is taken instead.
 */
export function openLogFile(chatId: ChatId): Result<OpenedLog> {
  try {
    const folder = workDir(chatId)
    for (let tries = 1; ; tries++) {
      const id = allocateId(path.join(folder, CHAT_FOLDER_NAMES.toolOutput))
      const logFilePath = `${CHAT_FOLDER_NAMES.toolOutput}/${id}.log`
      try {
        const flags = constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL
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

/** Numbers go on across restarts, since older messages name the logs that are there. */
function allocateId(folder: string) {
  const next = nextIdByFolder.get(folder) ?? highestNumberIn(folder) + 1
  nextIdByFolder.set(folder, next + 1)
  return `bg_${next}`
}

function highestNumberIn(folder: string) {
  try {
    // A planted name of twenty digits would end the counting.
    return Math.max(0, ...readdirSync(folder).map((name) => Number(/^bg_(\d{1,9})\.log$/.exec(name)?.[1] ?? 0)))
  } catch {
    // There is no such folder yet, or it can't be listed: a taken name is passed over when it is opened.
    return 0
  }
}
