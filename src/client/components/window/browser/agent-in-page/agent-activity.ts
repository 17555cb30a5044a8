import { useQueries, useQuery } from '@tanstack/react-query'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { useState } from 'react'
import type { AgentActivityReading } from '../../../../../shared/browser/chat-tabs.ts'
import type { BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import { liveOptions, rpcClient } from '../../../../rpc/client.ts'
import { inUse } from './where-agents-are.ts'

/** What agents do in a page, or one session alone. It changes with each of their commands. */
export const agentActivityOptions = (targetId: BrowserTargetId, sessionId?: SessionId) =>
  liveOptions(rpcClient.workspace.browser.events.agentActivity)({ input: { targetId, ...(sessionId && { sessionId }) } })

const readingsOf = (answers: readonly { data?: AgentActivityReading }[]) => answers.map(({ data }) => data)

/**
 * The pages that a chat's agents work in now. One stays where it is however long it thinks, and leaves with the end of the work.
 * `isWorking`: the chat or one of its tasks is at work.
 */
export function useTargetsAgentActivity(targetIds: readonly BrowserTargetId[], isWorking: boolean): ReadonlySet<BrowserTargetId> {
  const asked = isWorking ? targetIds : []
  const readings = useQueries({ queries: asked.map((id) => agentActivityOptions(id)), combine: readingsOf })
  // Where this is first drawn amid the work, an agent may have opened the page already.
  const [work, setWork] = useState({ isWorking, since: 0 })
  if (work.isWorking !== isWorking) setWork(({ since }) => ({ isWorking, since: isWorking ? Date.now() : since }))
  return inUse(asked, readings, work.since)
}

/** When an agent last did something in the page, in milliseconds since 1970. */
export const useTargetAgentLastAt = (targetId: BrowserTargetId): number | undefined => useQuery(agentActivityOptions(targetId)).data?.lastAt
