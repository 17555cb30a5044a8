import { isUnderWay } from '@tesselwick/workspace/lib/transcript/under-way.ts'
import { useMemo, type ReactNode } from 'react'
import {
  type RunningProcess,
  type ToolCallSession,
  ToolCallSessionContext,
  type ToolCardProps,
  useTranscriptServices,
} from '../../../common/chats/contexts.ts'
import { DrawnOrPlain } from '../../../common/base/drawn-or-plain.tsx'
import { toolOutputOf } from './cards/call-fields.ts'
import { ToolCardOf } from './cards/tool-card-of.tsx'
import { readableTextIn } from './plain-words.ts'

/** The content of an open step for a call. If its card can't be rendered, shows the call's text. */
export function ToolCallBody(props: ToolCardProps) {
  const { onRetry } = useTranscriptServices()
  const { part } = props
  const process = useRunningBackgroundProcess(part)
  const isActive = isUnderWay(part)
  return (
    <ToolCallSessionProvider backgroundProcess={process} isRunning={isActive} isStreaming={isActive}>
      <DrawnOrPlain text={() => readableTextIn([part.input, part.output, part.errorText])} version={part.state}>
        <ToolCardOf onRetry={onRetry} {...props} />
      </DrawnOrPlain>
    </ToolCallSessionProvider>
  )
}

/** The background process that a command has started, while it is running. */
function useRunningBackgroundProcess(part: ToolCardProps['part']): RunningProcess | undefined {
  const { runningProcesses } = useTranscriptServices()
  const processId = part.type === 'tool-bash' ? toolOutputOf('bash', part)?.processId : undefined
  if (!processId) return undefined
  const { sessionId } = part.metadata
  return runningProcesses?.find((process) => process.id === processId && (!process.sessionId || process.sessionId === sessionId))
}

/** Tells the card of a call whether the call is still running, and which background process it has started. */
function ToolCallSessionProvider({ backgroundProcess, children, isRunning, isStreaming }: ToolCallSession & { children: ReactNode }) {
  const session = useMemo(() => ({ backgroundProcess, isRunning, isStreaming }), [backgroundProcess, isRunning, isStreaming])
  return <ToolCallSessionContext value={session}>{children}</ToolCallSessionContext>
}
