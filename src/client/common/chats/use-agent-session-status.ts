import { useQuery } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { liveOptions, rpcClient } from '../base/rpc/client.ts'

/** What a chat's agents are doing: in the chat as a whole and, if given, in one of its sessions. */
export function useAgentSessionStatus({ id, sessionId }: { id: ChatId; sessionId?: string }) {
  const { data } = useQuery(liveOptions(rpcClient.workspace.agent.live.status)({ input: { id } }))
  const actors = data?.sessionActors ?? []
  const own = actors.find((actor) => actor.sessionId === sessionId)?.tags ?? []
  return {
    isChatAlive: actors.length > 0,
    isChatRunning: actors.some(({ tags }) => tags.includes('working')),
    isAgentAlive: own.includes('alive'),
    isAgentRunning: own.includes('working'),
  }
}
