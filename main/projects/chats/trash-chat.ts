import { existsSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { joint } from '@tesselwick/shared/joint.ts'
import { noTrashIn } from '@tesselwick/shared/no-trash.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { atPlaceWithin } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { chatDir, workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { chatGone, lookForChat } from '@tesselwick/workspace/lib/records/arrivals/follow-arrivals.ts'
import { writingChatRecords } from '@tesselwick/workspace/lib/records/write/this-chat-records.ts'
import { fileSystemError, TypedError } from '@tesselwick/workspace/lib/typed-error.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { removeTree } from '../../base/files/remove-tree.ts'
import type { WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import type { WorkspaceConfig } from '../../base/workspace-config.ts'
import { toSentence } from '../../files/actions/file-actions.ts'
import { whyFailed } from '../../files/actions/why-failed.ts'
import { forgetVersions } from '../../file-versions/noted-versions.ts'
import { forgetChatPermissions } from '../../permissions/settings.ts'
import { killChatBackgroundProcesses } from '../../shell/processes/background/session-processes.ts'
import { handOnFiles, partsWithout, type HandedOn } from './hand-on-files.ts'

/** How long to wait at most for a chat's sessions to end, and how often to check. */
const SESSIONS_END_MS = 5000
const SESSIONS_POLL_MS = 50

type Trashing = {
  id: ChatId
  /** Deletes the chat for good, because there is no trash for it and the person agreed. */
  forGood?: boolean
  workspaceConfig: Pick<WorkspaceConfig, 'trashItem'>
  workspaceRef: WorkspaceActorRef
}
export type ChatEnd = (chat: { chatId: ChatId; sessions: readonly SessionId[] }) => Promise<unknown>

/** What each room ends with a chat. A deletion that then fails must have lost nothing. */
export const chatEnds = joint<readonly ChatEnd[]>('chatEnds', [])

export type ChatRemains = (chat: { chatId: ChatId; sessions: readonly SessionId[]; staying: readonly string[] }) => Promise<unknown>
/** What each room removes once a chat's records are gone, except for the files that are `staying`. */
export const chatRemains = joint<readonly ChatRemains[]>('chatRemains', [])

/** `staying`: files and folders that other chats name, or that couldn't be deleted. */
type Trashed = { staying: readonly string[] }

/**
 * Moves a chat and all its tasks to the system's trash. The records and the work folder are moved whole, so that restoring them brings the
 * chat back, except for files that other chats name: these go to such a chat. Its agents are stopped first and can't start anything
 * meanwhile.
 */
export async function trashChat({ forGood = false, id, workspaceConfig, workspaceRef }: Trashing): Promise<Result<Trashed, TypedError>> {
  const capture = captureFor('trash-chat')
  const { trashItem } = workspaceConfig
  const trash = trashItem && ((item: string, root: string) => atPlaceWithin(root, item, trashItem))
  const remove = forGood ? removeTree : trash
  const records = writingChatRecords()
  let release = () => {}
  let handedOn: HandedOn | undefined
  workspaceRef.send({ type: 'prepareToTrashChat', id })
  try {
    if (!remove) throw new Error('There is no trash on this computer')
    await sessionsEnded(workspaceRef, id)
    const sessions = await sessionsIn(id)
    await killChatBackgroundProcesses(id, sessions).catch(capture)
    for (const end of chatEnds()) await end({ chatId: id, sessions }).catch(capture)
    release = records?.refuse(id) ?? release
    await records?.landed(id)
    handedOn = await handOnFiles(id)
    const staying = [...handedOn.left]
    for (const part of await partsWithout(chatDir(id), staying)) await remove(part, path.dirname(chatDir(id)))
    handedOn = undefined
    chatGone(id)
    await forgetChatPermissions(id).catch(capture)
    await forgetVersions(id).catch(capture)
    for (const end of chatRemains()) await end({ chatId: id, sessions, staying }).catch(capture)
    const work = workDir(id)
    // `node_modules` can be installed again and would fill the trash.
    await removeTree(path.join(work, 'node_modules')).catch(capture)
    for (const part of existsSync(work) ? await partsWithout(work, staying) : []) {
      try {
        await remove(part, path.dirname(work))
      } catch (error) {
        capture(error)
        staying.push(part)
      }
    }
    return ok({ staying })
  } catch (error) {
    await handedOn?.takeBack().catch(capture)
    const noTrash = noTrashIn(error)
    if (!noTrash) return fail(fileSystemError(error))
    return fail(new TypedError.NoTrash(toSentence(await whyFailed(noTrash, chatDir(id))), { cause: error }))
  } finally {
    release()
    workspaceRef.send({ type: 'removeChatBeingTrashed', id })
    lookForChat(id)
  }
}

/** Settles once none of the chat's sessions is running, or the time is up. */
async function sessionsEnded(workspaceRef: Pick<WorkspaceActorRef, 'sessionsOf'>, id: ChatId): Promise<void> {
  const until = Date.now() + SESSIONS_END_MS
  while (workspaceRef.sessionsOf(id).some(({ active }) => active) && Date.now() < until) await pause(SESSIONS_POLL_MS)
}

async function sessionsIn(chatId: ChatId): Promise<SessionId[]> {
  const sessions = await ChatReads.sessions({ chatId, includeChildSessions: true })
  const own = sessionOfChat(chatId)
  return sessions.ok ? sessions.value.map(({ id }) => id) : own ? [own] : []
}
