/*
 * Shows a card for each command that a turn's activity steps started, matched by process id
 * against the transcript's commands. Session and end time narrow that list, and an empty result
 * draws nothing. A press on Stop goes out through the surface context.
 */
import { useContext } from 'react'
import type { Turn, TurnRow } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { TranscriptSurfaceContext, useTranscriptCommands, type ChatCommand } from '../chat-commands.ts'
import { CommandMark, commandLine, StopButton } from '../command-row.tsx'
import { useTicking } from '../time.ts'

/** The commands that a turn's rows started, as long as it works; afterwards those that outlived it. */
export function CommandCards({ sessionId, ...turn }: Pick<Turn, 'endedAt' | 'rows'> & { sessionId: string }) {
  // Without a surface the cards get no stop handler, and so no button.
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
  // A turn without an end counts as 0, so commands that already finished still pass the time test.
  const end = endedAt?.getTime() ?? 0
  // If the turn ended at 10000, a command started at 4000 with `ranMs` 6000 drops out, and one
  // with 6001 stays. Without `ranMs` it still runs and passes.
  return commands.filter(
    ({ id, ranMs, sessionId: owner, startedAt }) =>
      owner === sessionId && started.has(id) && (ranMs === undefined || startedAt + ranMs > end),
  )
}

/**
 * A step without a process id gives an empty list, which `flatMap` flattens away.
 */
const processesOf = (row: TurnRow) => (row.kind === 'activity' ? row.steps.flatMap(({ processId }) => processId ?? []) : [])

/** One command that runs beside the chat, or did. */
export function CommandCard({ command, onStop }: { command: ChatCommand; onStop?: () => void }) {
  const isRunning = command.ranMs === undefined
  const now = useTicking(isRunning)
  return (
    <div className="flex min-w-0 items-center gap-3 rounded-xl bg-card p-2 pr-3 shadow-sm select-none" data-slot="command-card">
      <CommandMark />
      <span className="min-w-0 flex-1">
        <span className="block truncate font-mono text-xs" title={command.command}>
          {command.command?.trim().split('\n', 1)[0] || 'Command'}
        </span>
        <span className="block truncate text-xs text-muted-foreground tabular-nums">{commandLine(command, now)}</span>
      </span>
      {isRunning && onStop && <StopButton onStop={onStop} />}
    </div>
  )
}
