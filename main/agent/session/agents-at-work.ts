import { chatTitle } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import type { AtStake, EndingScope } from '../../../src/shared/at-stake.ts'
import { chatsBeingSentTo } from '../send.ts'
import { chatsAtWork } from './running-workspace.ts'

/**
 * The chats whose agents would be cut off, and those to which messages are being sent. Agents can go on later from where they were, and the
 * draft of a message is kept until it is sent.
 */
export async function agentsAtWork(scope: EndingScope): Promise<AtStake[]> {
  const named = (chats: readonly string[], what: Pick<AtStake, 'kind' | 'fate'>) =>
    chats
      .filter((id) => scope.kind === 'app' || (scope.kind === 'chat' && scope.id === id))
      .map(async (id) => ({ ...what, name: (await chatTitle(id).catch(() => undefined)) ?? 'New chat' }))
  return Promise.all([
    ...named(chatsAtWork(), { kind: 'agent', fate: 'continues' }),
    ...named(chatsBeingSentTo(), { kind: 'sending', fate: 'kept' }),
  ])
}
