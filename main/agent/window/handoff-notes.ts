import { constants } from 'node:fs'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { handoffNotesOf } from '@tesselwick/workspace/lib/chats/handoff-notes-of.ts'
import { chatDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { openOwnFileToRead } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { codeOf, NO_FOLLOW } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { open } from '../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { shellPath } from '../../shell/paths/spelling.ts'

/** Anything longer isn't notes any more and would fill the window that it should save. */
const MOST_CHARACTERS = 20_000

/**
 * Returns the file in which the agent writes what it must know after the conversation is cut. Creates it first: it is the only file among
 * the chat's records that the agent may write, and the rules open it only if it exists.
 */
export async function agentHandoffNotesPath(chatId: ChatId, sessionId?: SessionId): Promise<string> {
  const file = handoffNotesOf(chatId, sessionId)
  try {
    await (await open(file, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | NO_FOLLOW, 0o666)).close()
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') getWorkspaceConfig().captureException(error, { area: 'handoff-notes', chatId })
  }
  return shellPath(file)
}

/** Returns the agent's notes. A task without notes of its own gets those of its chat. */
export async function readHandoffNotes(chatId: ChatId, sessionId?: SessionId): Promise<string | undefined> {
  const [own, chats] = [handoffNotesOf(chatId, sessionId), handoffNotesOf(chatId)]
  return (await notesIn(own, chatId)) ?? (own === chats ? undefined : notesIn(chats, chatId))
}

async function notesIn(file: string, chatId: ChatId): Promise<string | undefined> {
  try {
    const handle = await openOwnFileToRead({ file, folder: chatDir(chatId) })
    try {
      const buffer = Buffer.alloc(MOST_CHARACTERS * 4)
      const { bytesRead } = await handle.read(buffer, 0, buffer.length, 0)
      return startOfText(buffer.toString('utf8', 0, bytesRead), MOST_CHARACTERS).trim() || undefined
    } finally {
      await handle.close()
    }
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') getWorkspaceConfig().captureException(error, { area: 'handoff-notes', chatId })
    return undefined
  }
}
