/*
 * Shows a shell command, then what it printed, then lines about its state. Input and output come
 * from the tool call's part, and whether it still runs comes from the session context. A process
 * left in the background is handled in one of two ways: within a chat the card only points to the
 * process's own card, and elsewhere it offers the stop button itself.
 */
import { exitedBadly } from '@tesselwick/workspace/lib/transcript/exited-badly.ts'
import { useContext } from 'react'
import { useStopBackgroundProcess } from '../../tasks/use-stop-background-process.ts'
import { StopProcessButton } from '../../tasks/stop-process-button.tsx'
import { TranscriptSurfaceContext } from '../../transcript/chat-commands.ts'
import { useToolCallSession, type RunningProcess, type ToolCardProps } from '../../../../common/chats/contexts.ts'
import { formatClock, useTicking } from '../../transcript/time.ts'
import { ToolCardCode } from '../tool-card/tool-card-code.tsx'
import { ToolCardSection } from '../tool-card/tool-card-section.tsx'
import { ToolCard } from '../tool-card/tool-card.tsx'
import { BashCommandSection } from './bash-command.tsx'
import { toolInputOf, toolOutputOf } from './call-fields.ts'

const COLLAPSED_PX = 256

/** Shows a command, its output and its result. */
export function BashCard({ chatId, part }: ToolCardProps) {
  const { backgroundProcess, isRunning } = useToolCallSession()
  // In a chat, a running process has its own card, with its latest output and a button to stop it.
  const isShownBelow = useContext(TranscriptSurfaceContext) !== undefined && backgroundProcess !== undefined
  // The command can be missing, for instance while the input is still streaming in.
  const command = toolInputOf('bash', part).command ?? ''
  const answer = toolOutputOf('bash', part)
  // Drops whitespace at the end only, so `ok\n\n` becomes `ok`, and output of nothing but newlines
  // becomes empty and counts as none.
  const printed = answer?.output.replace(/\s+$/, '') ?? ''
  const { startedAt } = part.metadata
  const hasFailed = answer !== undefined && exitedBadly(answer)
  // "No output." needs an exit code, so an answer without one doesn't claim it. A failed command
  // without output gets only the line with its error code.
  return (
    <ToolCard>
      <BashCommandSection collapsedHeight={COLLAPSED_PX} command={command} />
      {printed && !isShownBelow && (
        <ToolCardSection className={FOLLOWING} collapsedHeight={COLLAPSED_PX} copyText={printed} showsEnd={isRunning} wrappable>
          <ToolCardCode className="text-soft-foreground" code={printed} />
        </ToolCardSection>
      )}
      {isRunning && part.state !== 'input-streaming' && (
        <Running startedAt={startedAt?.getTime()} words={startedAt ? 'Running' : 'Waiting for its turn'} />
      )}
      {isShownBelow && <p className={FOOT}>Keeps running in the background. Its card is below the reply.</p>}
      {backgroundProcess && !isShownBelow && (
        <LeftRunning chatId={chatId} process={backgroundProcess} sessionId={part.metadata.sessionId} />
      )}
      {!isRunning && !printed && answer?.exitCode !== undefined && !hasFailed && <p className={FOOT}>No output.</p>}
      {!isRunning && hasFailed && <p className={FOOT}>Ended with an error (code {answer.exitCode})</p>}
    </ToolCard>
  )
}

/**
 * Declared after `BashCard`, which is fine because the component reads it only when it renders,
 * after the module has been evaluated.
 */
const FOLLOWING = 'border-t border-border bg-muted'
const FOOT = `${FOLLOWING} px-3.5 py-2 text-xs text-muted-foreground tabular-nums`

function Running({ startedAt, words }: { startedAt?: number; words: string }) {
  // Without a start there is no time to count, so the clock doesn't tick. A start of 0 would still
  // count, as the test is for undefined.
  const now = useTicking(startedAt !== undefined)
  return (
    <p className={FOOT}>
      {words}
      {startedAt !== undefined && ` · ${formatClock(now - startedAt)}`}
    </p>
  )
}

function LeftRunning({ chatId, process, sessionId }: { chatId?: string; process: RunningProcess; sessionId: string }) {
  // Bound to the chat and the session of this call. Without a `chatId`, `stop` does nothing.
  const { busy, stop } = useStopBackgroundProcess(chatId, sessionId)
  return (
    <div className="flex items-center border-t border-border bg-muted pr-2 *:first:flex-1 *:first:border-0">
      <Running startedAt={process.startedAt} words="Still running in the background" />
      <StopProcessButton disabled={busy} label="Stop this command" onClick={() => stop(process.id)} />
    </div>
  )
}
