import { useQueries } from '@tanstack/react-query'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { useState } from 'react'
import type { AgentActivityReading } from '../../../../shared/browser/chat-tabs.ts'
import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'
import { liveOptions, rpcClient } from '../../base/rpc/client.ts'
import { inUse } from './where-agents-are.ts'

/** What all agents, or one session, are doing in a page. It updates with each of their commands. */
export const agentActivityOptions = (targetId: BrowserTargetId, sessionId?: SessionId) =>
  liveOptions(rpcClient.workspace.browser.events.agentActivity)({ input: { targetId, ...(sessionId && { sessionId }) } })

const readingsOf = (answers: readonly { data?: AgentActivityReading }[]) => answers.map(({ data }) => data)

/**
 * The pages that a chat's agents are working in. A page stays included while its agent is thinking, until the work ends. `isWorking` says
 * whether the chat or one of its tasks is working.
 */
export function useTargetsAgentActivity(targetIds: readonly BrowserTargetId[], isWorking: boolean): ReadonlySet<BrowserTargetId> {
  const asked = isWorking ? targetIds : []
  const readings = useQueries({ queries: asked.map((id) => agentActivityOptions(id)), combine: readingsOf })
  // Start at 0 if the work is already going on at the first render, because an agent may have opened a page before.
  const [work, setWork] = useState({ isWorking, since: 0 })
  if (work.isWorking !== isWorking) setWork(({ since }) => ({ isWorking, since: isWorking ? Date.now() : since }))
  return inUse(asked, readings, work.since)
}
