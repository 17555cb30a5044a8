import type { ConnectResult } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { useEffect, useState, useSyncExternalStore } from 'react'
import { createConnectFlow, type ConnectAttempt, type ConnectPhase } from './connect-flow.ts'

/** The state of an account's sign-in, for the surface that shows it. */
export type ConnectFlow<Input = void> = {
  phase: ConnectPhase | undefined
  /** An attempt is in progress. */
  waiting: boolean
  /** Returns how the attempt ended, or undefined if nobody needs to be told. */
  start: (input?: Input) => Promise<ConnectResult | undefined>
  cancel: () => void
}

/** The flow of any account that can start without input. */
export type StartableFlow = Pick<ConnectFlow, 'cancel' | 'phase' | 'waiting'> & { start: () => Promise<ConnectResult | undefined> }

/** `createAttempt` is called once. Unmounting the surface ends a running attempt. */
export function useConnectFlow<Input>(createAttempt: () => ConnectAttempt<Input>): ConnectFlow<Input> {
  const [flow] = useState(() => createConnectFlow(createAttempt()))
  const phase = useSyncExternalStore(flow.subscribe, flow.phase)
  useEffect(() => flow.drop, [flow])
  return { phase, waiting: phase !== undefined, start: flow.start, cancel: flow.cancel }
}
