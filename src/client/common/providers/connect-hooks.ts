/*
 * Connects the attempts to React. Each hook gives `useConnectFlow` a function that supplies its
 * attempt, and those for Claude and Grok add details from a live status that the flow itself
 * doesn't know.
 */
import type { ClaudeAccountStatus } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { useQuery } from '@tanstack/react-query'
import { liveOptions, rpcClient } from '../base/rpc/client.ts'
import { chatGPTAttempt, claudeAttempt, grokAttempt, tesselwickAttempt, type ChatGPTStart } from './attempts.ts'
import { useConnectFlow, type ConnectFlow } from './use-connect-flow.ts'

export type ClaudeConnectFlow = ConnectFlow & { status: ClaudeAccountStatus | undefined }
/** `userCode` is the code that xAI's page asks for, while it does. */
export type GrokConnectFlow = ConnectFlow & { userCode: string | undefined }

/** With an account, signs in to that one again. */
export const useChatGPTConnect = (): ConnectFlow<ChatGPTStart> => useConnectFlow(chatGPTAttempt)

/**
 * The status is followed in each phase, not only while signing in, because the result carries it
 * at all times.
 */
export function useClaudeConnect(): ClaudeConnectFlow {
  const flow = useConnectFlow(() => claudeAttempt)
  const status = useQuery(liveOptions(rpcClient.claudeAccount.live.status)()).data
  return { ...flow, status }
}

export function useGrokConnect(): GrokConnectFlow {
  const flow = useConnectFlow(() => grokAttempt)
  const isSigningIn = flow.phase === 'signing-in'
  const { data } = useQuery(liveOptions(rpcClient.grokAccount.live.status)({ enabled: isSigningIn }))
  // A disabled query keeps the data it last had, so the phase is tested here too. Otherwise an old
  // code could still show after the sign-in.
  return { ...flow, userCode: isSigningIn ? data?.pending?.userCode : undefined }
}

export const useTesselwickConnect = (): ConnectFlow => useConnectFlow(() => tesselwickAttempt)
