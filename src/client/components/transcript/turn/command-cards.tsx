import { SquareTerminal } from 'lucide-react'
import { useContext } from 'react'
import type { Turn, TurnRow } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { StopProcessButton } from '../../task/stop-process-button.tsx'
import { TranscriptSurfaceContext, useTranscriptCommands, type ChatCommand } from '../chat-commands.ts'
import { formatClock, formatSpan, useTicking } from '../time.ts'

/** The commands that a turn started, as long as it works; afterwards those that outlived it. */
export function CommandCards({ sessionId, turn }: { sessionId: string; turn: Turn }) {
  const surface = useContext(TranscriptSurfaceContext)
  const commands = commandsOf(turn, useTranscriptCommands(), sessionId)
  if (!commands.length) return null
  return (
    <div className="flex flex-col gap-1.5 pt-2.5">
      {commands.map((command) => (
        <CommandCard command={command} key={command.id} onStop={surface && (() => surface.onStopCommand(command))} />
      ))}
    </div>
  )
}

export function commandsOf({ endedAt, rows }: Pick<Turn, 'endedAt' | 'rows'>, commands: readonly ChatCommand[], sessionId: string) {
  if (!commands.length) return commands
  const started = new Set(rows.flatMap(processesOf))
  const end = endedAt?.getTime() ?? 0
  return commands.filter(
    ({ id, ranMs, sessionId: owner, startedAt }) =>
      owner === sessionId && started.has(id) && (ranMs === undefined || startedAt + ranMs > end),
  )
}

const processesOf = (row: TurnRow) => (row.kind === 'activity' ? row.steps.flatMap(({ processId }) => processId ?? []) : [])

/** One command that runs beside the chat, or did. */
export function CommandCard({ command, onStop }: { command: ChatCommand; onStop?: () => void }) {
  const isRunning = command.ranMs === undefined
  const now = useTicking(isRunning)
  const line = command.command?.trim().split('\n', 1)[0] || 'Command'
  return (
    <div
      className="flex h-9 min-w-0 items-center gap-2 rounded-xl bg-card pr-1.5 pl-2.5 text-sm shadow-sm select-none"
      data-slot="command-card"
    >
      <SquareTerminal absoluteStrokeWidth aria-hidden className="shrink-0 text-muted-foreground" size={14} strokeWidth={1.5} />
      <span className="min-w-0 truncate font-mono text-xs" title={command.command}>
        {line}
      </span>
      <span className="ml-auto shrink-0 pr-1 text-xs text-muted-foreground tabular-nums">
        {isRunning ? `Running · ${formatClock(now - command.startedAt)}` : `Ran for ${formatSpan(command.ranMs ?? 0)}`}
      </span>
      {isRunning && onStop && <StopProcessButton label="Stop this command" onClick={onStop} />}
    </div>
  )
}
