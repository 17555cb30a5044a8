/*
 * Turns broken links in the agent's reply into a note that asks the agent to correct them. The
 * function that `createEndOfTurnNote` returns cuts the current turn out of the messages, joins the
 * text of its steps and hands it to each check; the check finds the links and words the note by
 * role. An undefined result means that there is nothing to tell the agent.
 */
import { sessionRole } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import type { ChatPathServices } from '@tesselwick/workspace/lib/chats/paths/path-services.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { isFinishedReply } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import type { TurnStages } from '../contracts.ts'
import { brokenLinksIn } from './broken-links.ts'

type Reply = { chatId: ChatId; reply: string; role: 'chat' | 'task' }
type Check = (given: Reply) => Promise<string | undefined>

/** Returns what to tell the agent about links in its reply that open nothing. */
async function linksThatOpenNothing({
  chatId,
  reply,
  role,
  services,
}: Reply & { services: ChatPathServices }): Promise<string | undefined> {
  const broken = await brokenLinksIn({ chatId, services, text: reply })
  if (!broken.length) return undefined
  return [
    'These links in your reply open nothing:',
    ...broken.map(({ link, reason }) => `- \`${link}\`: ${reason}`),
    role === 'task'
      ? 'Find where each really is, then write your reply again whole with links that open, since it is what the chat receives. Say plainly of anything that was not made that it was not.'
      : 'Find where each really is, then send one short follow-up of a sentence or two with links that open (a files fence with full paths for files). Say plainly of anything that was not made that it was not. The user already has the rest of your reply, so repeat none of it.',
  ].join('\n')
}

/** Checks a turn's first finished reply. The extra step that its note causes isn't checked again. */
export function createEndOfTurnNote(services: () => ChatPathServices): NonNullable<TurnStages['endOfTurnNote']> {
  // `services()` is called at each check, not once when the function is created, so a check works
  // with what the callback returns at that moment.
  const checks: readonly Check[] = [(given) => linksThatOpenNothing({ ...given, services: services() })]
  return async ({ chatId, messages, sessionId }) => {
    // Without a user message `findLastIndex` gives -1, and adding 1 makes the slice start at 0, so
    // the whole list counts as the turn.
    const turn = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1)
    const steps = turn.filter(({ metadata, role }) => role === 'assistant' && !metadata.synthetic)
    const last = steps.at(-1)
    // Once the agent has answered a note, the turn holds two finished replies, and the second
    // condition stops here. Without it, a link that stays broken would cause one note after
    // another.
    if (!last || !isFinishedReply(last) || steps.slice(0, -1).some(isFinishedReply)) return undefined
    const role = await sessionRole(chatId, sessionId)
    if (!role) return undefined
    // Takes the text of all steps, so a link written before a tool call is judged even if the last
    // step only says that the work is done.
    const reply = steps.flatMap(({ parts }) => parts.flatMap((part) => (part.type === 'text' ? part.text : []))).join('\n\n')
    try {
      const notes = await Promise.all(checks.map((check) => check({ chatId, reply, role })))
      // Checks that find nothing give undefined. The filter then leaves an empty list, which joins
      // to an empty string, and `||` turns that into undefined.
      return notes.filter(Boolean).join('\n\n') || undefined
    } catch (error) {
      // If the check fails, the reply stands as it is.
      getWorkspaceConfig().captureException(error, { area: 'end-of-turn', chatId, sessionId })
      return undefined
    }
  }
}
