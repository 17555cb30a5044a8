import { chatTitles } from '@tesselwick/workspace/lib/chat-list/window-reads/chat-titles.ts'
import type { AtStake, EndingScope } from '../../../src/shared/at-stake-words.ts'
import { chatsBeingSentTo } from '../send.ts'
import { chatsAtWork } from './running-workspace.ts'

/**
 * The chats whose agents would be cut off, and those to which messages are being sent. Agents can go on later from where they were, and the
 * draft of a message is kept until it is sent.
 */
export async function agentsAtWork(scope: EndingScope): Promise<AtStake[]> {
  const isMeant = (id: string) => scope.kind === 'app' || (scope.kind === 'chat' && scope.id === id)
  const [working, sending] = [chatsAtWork().filter(isMeant), chatsBeingSentTo().filter(isMeant)]
  if (!working.length && !sending.length) return []
  // A chat whose records can't be read must be told of as well.
  const titles = await chatTitles([...working, ...sending]).catch((): Record<string, null> => ({}))
  const nameOf = (id: string) => titles[id] ?? 'New chat'
  return [
    ...working.map((id): AtStake => ({ kind: 'agent', name: nameOf(id), fate: 'continues' })),
    ...sending.map((id): AtStake => ({ kind: 'sending', name: nameOf(id), fate: 'kept' })),
  ]
}
