import { LoadSkillOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/load-skill.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { readModelWindow } from '../capabilities/session-view.ts'

/** By session. Undefined for a session whose history was read and has no loaded skill. */
const loaded = new Map<SessionId, string | undefined>()

export function rememberLoadedSkill(sessionId: SessionId, skillDir: string): void {
  loaded.set(sessionId, skillDir)
}

/** Returns the folder of the skill that a session loaded last, even before the app's last start. A task starts with its chat's skill. */
export async function lastLoadedSkillDir({ chatId, sessionId }: { chatId: ChatId; sessionId: SessionId }): Promise<string | undefined> {
  if (loaded.has(sessionId)) return loaded.get(sessionId)
  const messages = await readModelWindow({ chatId, sessionId })
  if (!messages) return undefined
  // A skill that was loaded while the history was being read is the later one.
  if (!loaded.has(sessionId)) loaded.set(sessionId, lastLoadIn(messages))
  return loaded.get(sessionId)
}

export function lastLoadIn(messages: readonly Pick<SessionMessage, 'parts'>[]): string | undefined {
  const folders = messages.flatMap(({ parts }) =>
    parts.flatMap((part) => {
      if (!isToolPart(part) || part.type !== `tool-${TOOL_NAMES.loadSkill}` || part.state !== 'output-available') return []
      const output = LoadSkillOutputSchema.safeParse(part.output).data
      return output?.state === 'success' && output.skillDir ? output.skillDir : []
    }),
  )
  return folders.at(-1)
}
