import path from 'node:path'
import { resolveChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { chatTimestamps } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import { chatDir, chatTempDir, chatTempsDirIn, chatToolsDir, chatToolsDirIn } from '@tesselwick/workspace/lib/files/open-places.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import { removeTree } from '../../base/files/remove-tree.ts'
import type { WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { readdir } from '../../base/files/own-data.ts'
import { trimAllVersions } from '../../file-versions/trim-versions.ts'
import { statsAt } from '../../permissions/places/host-paths.ts'
import { partsWithout } from '../../projects/chats/hand-on-files.ts'
import { chatTools } from '../../shell/environment/tool-folders.ts'
import { followPersonsTempFiles, personsTempFiles } from './persons-temp-files.ts'
import { hideNamedInTemp, showNamedInTemp } from '../../shell/paths/named-in-temp.ts'

const KEPT_AT_REST_MS = 30 * 24 * 60 * 60_000
/** Late enough to leave the computer to the first window and the first turn. */
const FIRST_LOOK_MS = 5 * 60_000
const LOOK_EVERY_MS = 6 * 60 * 60_000
const capture = captureFor('program-folders')

type Workspace = { workspaceRef: Pick<WorkspaceActorRef, 'sessionsOf'> }

/** Regularly cleans up folders that chats' programs can recreate, and old copies of files that they changed. Call the returned function to stop. */
export function startKeepingProgramFolders({ workspaceRef }: Workspace): () => void {
  const look = () => void Promise.all([emptyRestedFolders({ workspaceRef }), trimAllVersions()]).catch(capture)
  let looks: NodeJS.Timeout | undefined
  const first = setTimeout(() => {
    look()
    looks = setInterval(look, LOOK_EVERY_MS).unref()
  }, FIRST_LOOK_MS).unref()
  const ends = [publisher.subscribe('session.done', ({ id }) => showNamedInTemp(id)), followPersonsTempFiles()]
  return () => {
    clearTimeout(first)
    clearInterval(looks)
    ends.forEach((end) => end())
  }
}

/**
 * Removes the temporary files and caches of programs, for chats that have rested for long or are gone, but not what the person has written
 * in. The chat's next command recreates the folders.
 */
export async function emptyRestedFolders({ now = Date.now(), workspaceRef }: Workspace & { now?: number }): Promise<void> {
  const { runtimeDir, workspaceMachineDir } = getWorkspaceConfig()
  // All chats used to share these two folders, so nobody can tell whose files are in them.
  for (const name of ['caches', 'config']) await removeTree(path.join(runtimeDir, name))
  const folders = [chatTempsDirIn(workspaceMachineDir), chatToolsDirIn(workspaceMachineDir)]
  // The folders don't exist before a chat's first command.
  const names = await Promise.all(folders.map((folder) => readdir(folder).catch(() => [])))
  const written = await personsTempFiles()
  for (const name of new Set(names.flat())) {
    const chatId = ChatIdSchema.safeParse(name).data
    if (!chatId) continue
    const isThere = resolveChat(chatId) !== undefined
    if (isThere && workspaceRef.sessionsOf(chatId).some(({ active }) => active)) continue
    const used = folders.map((folder) => statsAt(path.join(folder, name))?.mtimeMs ?? 0)
    const movedAt = isThere ? (await chatTimestamps({ id: chatId, dir: chatDir(chatId) })).updatedAt.getTime() : 0
    if (now - Math.max(...used, movedAt) < KEPT_AT_REST_MS) continue
    if (isThere) await emptyProgramFolders(chatId, written)
    else await removeProgramFolders(chatId)
  }
}

/** Keeps settings, because they can't be recreated. */
async function emptyProgramFolders(chatId: ChatId, staying: readonly string[] = []): Promise<void> {
  hideNamedInTemp(chatId)
  for (const part of await partsWithout(chatTempDir(chatId), staying)) await removeTree(part)
  await removeTree(chatTools(chatId).caches)
}

/** Also removes the settings, but nothing that is `staying`. */
export async function removeProgramFolders(chatId: ChatId, staying: readonly string[] = []): Promise<void> {
  await emptyProgramFolders(chatId, staying)
  await removeTree(chatToolsDir(chatId))
}
