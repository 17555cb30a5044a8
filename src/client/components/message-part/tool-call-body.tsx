import { isUnderWay } from '@tesselwick/workspace/lib/transcript/under-way.ts'
import { useTranscriptServices, type RunningProcess, type ToolCardProps } from '../transcript/contexts.ts'
import { DrawnOrPlain } from '../drawn-or-plain.tsx'
import { outputOf } from './cards/call-fields.ts'
import { ToolCardOf } from './cards/tool-card-of.tsx'
import { wordsIn } from './plain-words.ts'
import { ToolCallSessionProvider } from './tool-card/tool-call-session.tsx'

/** A call as an opened step shows it. A call that puts a question to the person is drawn by it whole. */
export function ToolCallBody(props: ToolCardProps) {
  const { onRetry } = useTranscriptServices()
  const { part } = props
  const process = useRunningBackgroundProcess(part)
  const isActive = isUnderWay(part)
  return (
    <ToolCallSessionProvider backgroundProcess={process} isRunning={isActive} isStreaming={isActive}>
      <DrawnOrPlain text={() => wordsIn([part.input, part.output, part.errorText])} version={part.state}>
        <ToolCardOf onRetry={onRetry} {...props} />
      </DrawnOrPlain>
    </ToolCallSessionProvider>
  )
}

/** What a command left running, for as long as it runs. */
function useRunningBackgroundProcess(part: ToolCardProps['part']): RunningProcess | undefined {
  const { runningProcesses } = useTranscriptServices()
  const processId = part.type === 'tool-bash' ? outputOf('bash', part)?.processId : undefined
  if (!processId) return undefined
  const { sessionId } = part.metadata
  return runningProcesses?.find((process) => process.id === processId && (!process.sessionId || process.sessionId === sessionId))
}
