import { chatTitle } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import type { AtStake, EndingScope } from '../../../src/shared/at-stake.ts'
import { chatsAtWork } from './running-workspace.ts'

/** The chats whose agents would be cut off. They can go on later from where they were. */
export async function agentsAtWork(scope: EndingScope): Promise<AtStake[]> {
  const chats = chatsAtWork().filter((id) => scope.kind === 'app' || (scope.kind === 'chat' && scope.id === id))
  return Promise.all(
    chats.map(async (id) => ({ kind: 'agent', name: (await chatTitle(id).catch(() => undefined)) ?? 'New chat', fate: 'continues' })),
  )
}
