/*
 * Shows cards below a turn for the commands that its rows started. The chat's commands are matched
 * to the turn through the process ids in its activity steps, and finished ones are dropped once
 * the turn has outlasted them. Each card keeps its own open state and ticks while its command
 * runs. Opening it mounts the output reader, which polls until the command ends and then reads
 * once more.
 */
import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { ChevronRight } from 'lucide-react'
import { useContext, useState } from 'react'
import type { Turn, TurnRow } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { commandName } from '../../../../../shared/command-name.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { useReleaseAutoScroll } from '../../../../kit/tools/transcript-scroll.ts'
import { ToolCardCode } from '../../tool-cards/tool-card/tool-card-code.tsx'
import { ToolCardSection } from '../../tool-cards/tool-card/tool-card-section.tsx'
import { TranscriptSurfaceContext, useTranscriptCommands, type ChatCommand } from '../chat-commands.ts'
import { CommandMark, commandLine, StopButton } from '../command-row.tsx'
import { useTicking } from '../time.ts'

/** The commands that a turn's rows started. Once the turn has ended, only those that outlived it. */
export function CommandCards({ sessionId, ...turn }: Pick<Turn, 'endedAt' | 'rows'> & { sessionId: string }) {
  // Without a surface the cards still show, but they can be neither stopped nor opened.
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

function commandsOf({ endedAt, rows }: Pick<Turn, 'endedAt' | 'rows'>, commands: readonly ChatCommand[], sessionId: string) {
  if (!commands.length) return commands
  // A command belongs to the turn if its id is the process id of one of the turn's steps.
  const started = new Set(rows.flatMap(processesOf))
  // A turn that is still going gets an end of 0, so its finished commands stay listed. With an end
  // at 10,000, a command that started at 4000 and ran for 5000 ms is dropped, since 9000 isn't
  // later, while one that ran for 8000 ms stays. A command without `ranMs` is kept in either case.
  const end = endedAt?.getTime() ?? 0
  return commands.filter(
    ({ id, ranMs, sessionId: owner, startedAt }) =>
      owner === sessionId && started.has(id) && (ranMs === undefined || startedAt + ranMs > end),
  )
}

/**
 * Steps without a process id become an empty list, which `flatMap` removes.
 */
const processesOf = (row: TurnRow) => (row.kind === 'activity' ? row.steps.flatMap(({ processId }) => processId ?? []) : [])

/** A command that is running beside the chat, or was. Opening the card shows its output. */
function CommandCard({ command, onStop }: { command: ChatCommand; onStop?: () => void }) {
  const [isOpen, setOpen] = useState(false)
  const releaseAutoScroll = useReleaseAutoScroll()
  const readOutput = useContext(TranscriptSurfaceContext)?.readOutput
  // A missing `ranMs` alone doesn't mean that the command is running: one that was ended by a quit
  // has none either, and it must neither tick nor offer a stop button.
  const isRunning = command.ranMs === undefined && !command.isEndedByQuit
  // Once the command is no longer running, the time stands still and the card stops re-rendering
  // every second.
  const now = useTicking(isRunning)
  const words = (
    <>
      <CommandMark />
      <span className="min-w-0 flex-1">
        <span className="block truncate text-sm" dir="auto" title={command.command}>
          {commandName(command)}
        </span>
        <span className="block truncate text-xs text-muted-foreground tabular-nums">{commandLine(command, now)}</span>
      </span>
    </>
  )
  return (
    <div className="min-w-0 overflow-clip rounded-xl bg-card shadow-sm" data-slot="command-card">
      <div className="flex min-w-0 items-center gap-3 p-2 pr-3 select-none">
        {readOutput ? (
          <button
            aria-expanded={isOpen}
            className="flex min-w-0 flex-1 items-center gap-3 rounded-md text-left"
            onClick={() => {
              releaseAutoScroll()
              setOpen(!isOpen)
            }}
            type="button"
          >
            {words}
            <ChevronRight
              absoluteStrokeWidth
              aria-hidden
              className={cn('shrink-0 text-muted-foreground transition-[rotate]', isOpen && 'rotate-90')}
              size={14}
              strokeWidth={1.5}
            />
          </button>
        ) : (
          words
        )}
        {isRunning && onStop && <StopButton onStop={onStop} />}
      </div>
      {isOpen && command.command && (
        <ToolCardSection
          className="border-t border-border"
          collapsedHeight={COMMAND_HEIGHT_PX}
          copyText={command.command}
          startsWrapped
          wrappable
        >
          <ToolCardCode code={command.command} />
        </ToolCardSection>
      )}
      {isOpen && readOutput && <CommandOutput command={command} isRunning={isRunning} read={readOutput} />}
    </div>
  )
}

const OUTPUT_READ_EVERY_MS = 1000
const OUTPUT_HEIGHT_PX = 256
const COMMAND_HEIGHT_PX = 96

type CommandOutputProps = { command: ChatCommand; isRunning: boolean; read: (command: ChatCommand) => Promise<string> }

/**
 * Mounted only while the card is open, so closed cards read nothing.
 */
function CommandOutput({ command, isRunning, read }: CommandOutputProps) {
  // When the command ends, the key changes and a new query starts. `keepPreviousData` leaves the
  // last output on screen until the final read arrives, so the card doesn't go blank in between.
  // After that, `refetchInterval` is false and polling stops.
  const { data, isError } = useQuery({
    // `isRunning` is part of the key, so that the final output is read once the command has ended.
    queryKey: ['command-output', command.sessionId, command.id, isRunning],
    queryFn: () => read(command),
    placeholderData: keepPreviousData,
    refetchInterval: isRunning && OUTPUT_READ_EVERY_MS,
    retry: false,
  })
  // Output made up only of whitespace becomes an empty string and counts as no output.
  const printed = data?.trimEnd()
  // Used only when there is nothing printed to show, so output that was already read stays visible
  // if a later read fails. During the first read the text is empty, and the paragraph's minimum
  // height keeps its place.
  const none = isError ? 'Couldn’t read the output.' : data === undefined ? '' : isRunning ? 'No output yet.' : 'No output.'
  return printed ? (
    <ToolCardSection className="border-t border-border bg-muted" collapsedHeight={OUTPUT_HEIGHT_PX} copyText={printed} showsEnd wrappable>
      <ToolCardCode className="text-soft-foreground" code={printed} />
    </ToolCardSection>
  ) : (
    <p className="min-h-8 border-t border-border bg-muted px-3.5 py-2 text-xs text-muted-foreground">{none}</p>
  )
}
