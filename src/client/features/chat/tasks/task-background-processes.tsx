import { useRef, type Ref } from 'react'
import { SquareTerminal } from 'lucide-react'
import { commandName } from '../../../../shared/command-name.ts'
import { useStopBackgroundProcess } from './use-stop-background-process.ts'
import { useTaskBackgroundProcesses } from '../transcript/chat-commands-query.ts'
import { commandLine, StopButton, type ListedCommand } from '../transcript/command-row.tsx'
import { TranscriptServicesContext } from '../../../common/chats/contexts.ts'
import { useNow } from '../transcript/time.ts'
import { Popover, PopoverContent, PopoverTrigger } from '../../../kit/ui/popover.tsx'
import { stopServices } from '../transcript/stop-services.ts'
import { cn } from '../../../kit/tools/cn.ts'

type OfChat = { chatId: string; sessionId?: string }

/** The background processes of a chat or of one of its tasks. Can be used anywhere, and renders nothing if none are running. */
export function TaskBackgroundProcesses({ chatId, sessionId }: OfChat) {
  const running = useTaskBackgroundProcesses(chatId, sessionId)
  const list = useRef<HTMLUListElement>(null)
  if (!running.length) return null
  return (
    <Popover>
      <PopoverTrigger aria-label={`${running.length} still running`} className="group/running rounded-full">
        <RunningBadge
          className="transition-colors group-hover/running:bg-accent group-data-popup-open/running:bg-accent"
          count={running.length}
        />
      </PopoverTrigger>
      <PopoverContent align="end" className="w-110 overflow-y-auto p-0" initialFocus={list} maxHeight="420px">
        <TranscriptServicesContext value={stopServices}>
          <RunningList chatId={chatId} ref={list} running={running} sessionId={sessionId} />
        </TranscriptServicesContext>
      </PopoverContent>
    </Popover>
  )
}

type RunningCommand = ListedCommand & { id: string; command?: string; explanation?: string; sessionId?: string }
const ELAPSED_TICK_MS = 1000

type RunningListProps = OfChat & { ref?: Ref<HTMLUListElement>; running: readonly RunningCommand[] }

/**
 * A component of its own, so that the clock only runs while the list is open. The list itself takes the focus, so that pressing Return
 * doesn't stop anything at once.
 */
function RunningList({ chatId, ref, running, sessionId }: RunningListProps) {
  const now = useNow(ELAPSED_TICK_MS)
  return (
    <ul className="divide-y divide-border outline-none" ref={ref} tabIndex={-1}>
      {running.map((command) => (
        <CommandListRow chatId={chatId} command={command} key={command.id} now={now} sessionId={sessionId ?? command.sessionId} />
      ))}
    </ul>
  )
}

function CommandListRow({ chatId, command, now, sessionId }: OfChat & { command: RunningCommand; now: number }) {
  const { busy, stop } = useStopBackgroundProcess(chatId, sessionId)
  return (
    <li className="flex min-w-0 items-center gap-3 px-3.5 py-2.5">
      <span className="min-w-0 flex-1">
        <span className="block truncate text-sm" dir="auto" title={command.command}>
          {commandName(command)}
        </span>
        <span className="block truncate text-xs text-muted-foreground tabular-nums">{commandLine(command, now)}</span>
      </span>
      <StopButton disabled={busy} onStop={() => stop(command.id)} />
    </li>
  )
}

/** The number of commands still running in the background. It isn't animated, because motion stands for the agent's own work. */
const RunningBadge = ({ className, count }: { className?: string; count: number }) => (
  <span
    className={cn(
      'inline-flex h-7 shrink-0 items-center gap-1.5 rounded-full border border-border px-2.5 text-xs whitespace-nowrap text-soft-foreground tabular-nums',
      className,
    )}
  >
    <SquareTerminal absoluteStrokeWidth aria-hidden size={14} strokeWidth={1.5} />
    {count}
    {/* Only for screen readers in a narrow chat, where the task's name needs the space. */}
    <span className="@max-md/head:sr-only">{count === 1 ? 'command running' : 'commands running'}</span>
  </span>
)
