/*
 * Finds the folders that a session gained or lost since it was last told, and returns them as one
 * `data-folderChanges` part, or nothing. The told list is rebuilt from the history: the recorded
 * baseline, onto which later notes are folded. It is then compared by path with the folders
 * granted now. A returned part that is stored in the history feeds the next comparison, so the
 * same change isn't told twice.
 */
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ToldFolder } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isOnSilentDisk } from '../../base/disks/silent-disks.ts'
import { shellPath } from '../../shell/paths/spelling.ts'
import type { ContextPartMaker } from '../contracts.ts'
import { baselineRecorded } from '../request/baseline.ts'
import { grantedFolders } from '../request/recorded-values.ts'
import { partsAfter } from './told.ts'

function lastToldFolders(messages: readonly SessionMessage[], sessionId: SessionId): ToldFolder[] | undefined {
  const baseline = baselineRecorded(messages, sessionId, 'folders')
  if (!baseline) return undefined
  // Removals are applied before additions, and a path that is already in the list isn't added
  // again. With /a and /b told, a note that removes /a and adds /b and /c leaves /b and /c.
  return partsAfter(messages, ['folderChanges'], baseline.writtenAt).reduce<ToldFolder[]>((told, { data: { added, removed } }) => {
    const left = told.filter(({ path }) => !removed.some((each) => each.path === path))
    const fresh = added.filter(({ path }) => !left.some((each) => each.path === path))
    // Keeps only what identifies a told folder, without the note's `agentPath` and `isAnswered`.
    return [...left, ...fresh.map(({ device, path }) => ({ ...(device !== undefined && { device }), path }))]
  }, baseline.value)
}

/** Returns the folders that the person allowed on the agent's cards since it was last told of its folders. */
function answeredFolders(messages: readonly SessionMessage[], sessionId: SessionId): Set<string> {
  const lastTold = partsAfter(messages, ['folderChanges']).at(-1)?.metadata.messageId
  // Ids must be greater than the starting one, so answers in the same message as the last note
  // don't count. Before the first note, counting starts at the baseline.
  const answers = partsAfter(messages, ['permissionAnswer'], lastTold ?? baselineRecorded(messages, sessionId, 'folders')?.writtenAt)
  return new Set(answers.flatMap(({ data: { answer, kind, target } }) => (kind === 'folder' && answer !== 'declined' ? target : [])))
}

/** Tells which folders the chat gained or lost since its agent was last told. */
export const detectFolderChanges: ContextPartMaker = async ({ chatId, history, sessionId }) => {
  const told = lastToldFolders(history, sessionId)
  if (!told) return []
  const current = await grantedFolders(chatId)
  const device = thisDevice()
  const isIn = (folders: readonly ToldFolder[], { path }: ToldFolder) => folders.some((each) => each.path === path)
  const answered = answeredFolders(history, sessionId)
  const spelled = (folder: ToldFolder) => ({ ...folder, agentPath: shellPath(folder.path) })
  const added = current
    .filter((folder) => !isIn(told, folder))
    .map((folder) => ({ ...spelled(folder), ...(answered.has(folder.path) && { isAnswered: true }) }))
  // Another computer's folders aren't lost, nor are those on a disk that is away for now.
  const isLost = (folder: ToldFolder) => folder.device === device && !isIn(current, folder) && !isOnSilentDisk(folder.path)
  const removed = told.filter(isLost).map(spelled)
  return added.length || removed.length ? [{ type: 'data-folderChanges', data: { added, removed } }] : []
}
