import { fail, type Result } from '@tesselwick/shared/result.ts'
import type { ToolCall, ToolResult } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { filedProjectFolder } from '../../permissions/grants/project-folders.ts'
import { protectionNote } from '../asks/protection-note.ts'
import { lastLoadedSkillDir } from '../skills/last-loaded-skill.ts'
import { watchRepositories } from '../../shell/commands/git/made-repositories.ts'
import { topsOf } from '../../shell/commands/git/places-in-journal.ts'
import { pathNow } from '../../base/files/moves.ts'
import { currentCall } from '../../base/turns/call-context.ts'
import { beganAt } from '../../shell/changes/journal.ts'
import type { Layout } from '../../shell/contracts.ts'
import { toolFs, type ToolFs } from '../../shell/file-system/tool-fs.ts'
import { folderVariables } from '../../shell/paths/folder-variables.ts'
import { hostPathIn, shellPathIn } from '../../shell/paths/layout.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'

/**
 * Runs a file tool on the disk as the session's shell sees it, with the current rules. If the disk or the rules refuse, the call ends with
 * their message. With `writes`, the message also says if Windows blocked the write.
 */
export async function onFile<Output>(
  call: Pick<ToolCall<{ filePath: string }>, 'chatId' | 'input' | 'messageId' | 'partId' | 'sessionId'>,
  work: (disk: ToolFs, resolved: string) => Promise<Result<Output>>,
  { writes = false }: { writes?: boolean } = {},
): Promise<ToolResult<Output>> {
  const { chatId, input, partId, sessionId } = call
  const since = Date.now()
  const layout = await sessionLayout({ chatId, partId, sessionId })
  const disk = await toolFs(layout, {
    ...(writes && { protectionNote: (hostPath) => protectionNote({ chatId, partId, sessionId }, { path: hostPath, since }) }),
  })
  const named = disk.resolve(await withoutVariable(input.filePath, call, layout))
  if (!named.ok) return fail(named.error)
  const resolved = inRenamedFolder(layout, named.value)
  const setAsideNew = writes && OF_GIT.test(resolved) ? watchRepositories(layout, topsOf(hostPathIn(layout, resolved))) : () => []
  try {
    const result = await work(disk, resolved)
    const notes = setAsideNew()
    return notes.length > 0 ? fail(new Error(notes.join('\n'))) : result
  } catch (error) {
    return disk.failure(error, resolved)
  }
}

/** The person can rename a project while the agent works in it. The tools' results then name the new place. */
function inRenamedFolder(layout: Layout, resolved: string): string {
  const { journal } = currentCall().changes ?? {}
  const hostPath = hostPathIn(layout, resolved)
  const now = journal === undefined ? hostPath : pathNow(hostPath, beganAt(journal))
  return now === hostPath ? resolved : shellPathIn(layout, now)
}

/** Paths of files by which git could take a folder for a repository, or start a program. */
const OF_GIT = /\/(?:\.git|HEAD|commondir|config|config\.worktree|hooks|objects|refs)(?:\/|$)/i

/** Replaces the shell variables with which the agent names its folders, since it uses them in file tools too. */
export async function withoutVariable(
  typed: string,
  call: Pick<ToolCall, 'chatId' | 'messageId' | 'partId' | 'sessionId'>,
  layout: Layout,
): Promise<string> {
  const [variable, braced, bare] = /^\s*\$(?:\{(\w+)\}|(\w+))(?=[/\\]|\s*$)/.exec(typed) ?? []
  if (variable === undefined) return typed
  const [projectDir, skillDir] = await Promise.all([filedProjectFolder(call.chatId), lastLoadedSkillDir(call)])
  const folders = new Map(Object.entries(folderVariables(layout, skillDir, projectDir)))
  const folder = folders.get(braced ?? bare)
  return folder === undefined ? typed : folder + typed.slice(variable.length)
}

/** Changes one file at a time. A chat and its tasks work in the same folders, and an edit writes back the whole text that it read. */
export async function inFileTurn<Answer>({ hostPath }: ToolFs, resolved: string, change: () => Promise<Answer>): Promise<Answer> {
  // A file that doesn't exist yet has no other name.
  const place = await hostPath(resolved).catch(() => resolved)
  return inTurn(`file of the agent's ${place}`, change)
}

/** Returns when the file last changed, in milliseconds. */
export const modifiedAt = async ({ fs }: ToolFs, resolved: string): Promise<number> => (await fs.stat(resolved)).mtime.getTime()
