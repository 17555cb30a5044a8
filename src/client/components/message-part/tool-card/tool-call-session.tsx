import { useMemo, type ReactNode } from 'react'
import { ToolCallSessionContext, type ToolCallSession } from '../../transcript/contexts.ts'

/** Tells the card of a call whether the call still goes on, and what it left running. */
export function ToolCallSessionProvider({
  backgroundProcess,
  children,
  isRunning,
  isStreaming,
}: ToolCallSession & { children: ReactNode }) {
  const session = useMemo(() => ({ backgroundProcess, isRunning, isStreaming }), [backgroundProcess, isRunning, isStreaming])
  return <ToolCallSessionContext value={session}>{children}</ToolCallSessionContext>
}
