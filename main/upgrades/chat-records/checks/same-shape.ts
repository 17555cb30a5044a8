import { foldChatInFolder } from '@tesselwick/workspace/lib/records/fold/fold-folder.ts'
import type { ChatDbRead } from '../../old-chat-store/read.ts'
import { addDifference, addDifferences, type Difference } from './differences.ts'

/**
 * Where the records in a chat's folder fail to cover what its store holds. They may go on past it. Only ids and their order count: each
 * reading of a store settles the calls that it left open anew, so no two agree in all.
 */
export async function sameShape(chatFolder: string, { sessions }: Pick<ChatDbRead, 'sessions'>): Promise<Difference[]> {
  const differences: Difference[] = []
  const folded = new Map((await foldChatInFolder(chatFolder)).sessions.map((session) => [session.id, session]))
  for (const { messages, session } of sessions) {
    const found = folded.get(session.id)
    if (!found) {
      addDifference(differences, session.id, 'a session', undefined)
      continue
    }
    const ids = messages.map(({ message }) => message.id)
    const first = found.messages.slice(0, ids.length)
    addDifferences(
      differences,
      `${session.id} messages`,
      ids,
      first.map(({ id }) => id),
    )
    const parts = new Map(found.messages.map((message) => [message.id, message.parts.map(({ metadata }) => metadata.id)]))
    for (const { message, parts: stored } of messages) {
      const wanted = stored.map(({ part }) => part.metadata.id)
      const known = new Set(wanted)
      const there = parts.get(message.id)?.filter((id) => known.has(id))
      addDifferences(differences, `${session.id}/${message.id} parts`, wanted, there)
    }
  }
  return differences
}
