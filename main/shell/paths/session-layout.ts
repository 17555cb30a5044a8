import { randomUUID } from 'node:crypto'
import path from 'node:path'
import type { Rule } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { handoffNotesOf } from '@tesselwick/workspace/lib/chats/handoff-notes-of.ts'
import { chatDir, TEMP_NAMES, workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { PartId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { folderReach } from '../../permissions/grants/folder-reach.ts'
import { runName } from '../processes/left/program-marks.ts'
import { nativeReachFor } from '../sandbox/native-reach.ts'
import { chatRules } from '../../permissions/rules/folder-rules.ts'
import { chatTools } from '../environment/tool-folders.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import type { Layout } from '../contracts.ts'
import type { NativeReach } from '../../base/turns/call-context.ts'
import { ownTempOf } from './chat-temp.ts'
import { buildWorkspaceFsLayout, shellPathIn } from './layout.ts'

/** Contains a folder for each run of the app. */
const GIT_COPIES = 'git-copies'

type Session = {
  chatId: ChatId | typeof WINDOW_ID
  sessionId?: SessionId
  partId?: PartId
  keepsMemory?: boolean
  /** Places that it may use besides what the person's settings allow. */
  granted?: readonly Rule[]
}

/** The current folders and rules of a session. With a session id, refusals say what to ask the person for. */
export async function sessionLayout({ chatId, granted = [], keepsMemory = false, ...asker }: Session): Promise<Layout> {
  const folders = await folderReach(chatId)
  const given = chatRules({ chatId, folders, ...asker })
  const rules = { ...given, rules: [...given.rules, ...granted] }
  const ofChat = chatId !== WINDOW_ID && {
    notesFile: handoffNotesOf(chatId, asker.sessionId),
    recordHostRoot: chatDir(chatId),
    tools: chatTools(chatId),
  }
  // If the chat was granted a whole temporary folder of the computer, it uses that instead of its own.
  const hasComputers = TEMP_NAMES.some((name) => Object.hasOwn(folders, name))
  const own = { chatHostRoot: workDir(chatId), ownTemp: hasComputers ? undefined : ownTempOf(chatId) }
  const gitCopies = path.join(runtimeLayout(getWorkspaceConfig().runtimeDir).sandbox, GIT_COPIES, runName(), randomUUID())
  return { ...buildWorkspaceFsLayout({ ...own, folders, keepsMemory, rules, ...ofChat }), gitCopies }
}

/** Returns a function that writes host paths in the way a chat's agent does. */
export function agentPathWriterFor(chatId: Session['chatId']): (hostPath: string) => string {
  const ownTemp = ownTempOf(chatId)
  return (hostPath) => shellPathIn(ownTemp === undefined ? {} : { ownTemp }, hostPath)
}

/** What a chat's programs can reach; undefined if programs run without a sandbox. */
export async function chatNativeReach(session: Session): Promise<NativeReach | undefined> {
  if (!getWorkspaceConfig().nativeSandbox) return undefined
  const layout = await sessionLayout(session)
  return nativeReachFor(layout.rules, layout)
}
