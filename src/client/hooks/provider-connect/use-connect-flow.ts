import type { ConnectResult } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { useEffect, useState, useSyncExternalStore } from 'react'
import { createConnectFlow, type ConnectAttempt, type ConnectPhase } from '../../lib/provider-connect/connect-flow.ts'

/** One account's sign-in as the surface that draws it holds it. */
export type ConnectFlow<Input = void> = {
  phase: ConnectPhase | undefined
  /** An attempt runs. */
  waiting: boolean
  /** Answers how the attempt ended; nothing when nobody is to be told. */
  start: (input?: Input) => Promise<ConnectResult | undefined>
  cancel: () => void
}

/** Any account's flow, begun without input. */
export type StartableFlow = Pick<ConnectFlow, 'cancel' | 'phase' | 'waiting'> & { start: () => Promise<ConnectResult | undefined> }

/** `createAttempt` is called once. What runs ends with the surface. */
export function useConnectFlow<Input>(createAttempt: () => ConnectAttempt<Input>): ConnectFlow<Input> {
  const [flow] = useState(() => createConnectFlow(createAttempt()))
  const phase = useSyncExternalStore(flow.subscribe, flow.phase)
  useEffect(() => flow.drop, [flow])
  return { phase, waiting: phase !== undefined, start: flow.start, cancel: flow.cancel }
}
