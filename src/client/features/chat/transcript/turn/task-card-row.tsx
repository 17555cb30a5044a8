import { ChevronRight } from 'lucide-react'
import { useContext, type ReactNode } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import { formatClock, formatSpan, useTicking } from '../time.ts'
import { BEGINNING, type TaskCardFacts } from '../task-facts.ts'
import { RecordedTaskRead } from '../records-context.ts'
import { TaskMark } from './task-mark.tsx'
import { ShownTaskContext, useTurnPieces } from './turn-pieces.ts'

type TaskCardRowProps = {
  /** The message that sent more work to an existing task. */
  from?: string
  name?: string
  sessionId?: string
  /** Whether the card says what the task is doing. */
  showsWork?: boolean
  startedAt: Date
}

/** A task that the turn started, or sent more work to. */
export const TaskCardRow = ({ from, name, sessionId, showsWork = true, startedAt }: TaskCardRowProps) =>
  sessionId === undefined ? (
    <StartingTaskCard name={name} startedAt={startedAt} />
  ) : (
    <MadeTaskCard from={from} name={name} sessionId={sessionId} showsWork={showsWork} startedAt={startedAt} />
  )

/** Shown until the call has created the task. */
function StartingTaskCard({ name = 'Task', startedAt }: { name?: string; startedAt: Date }) {
  const now = useTicking(true)
  return <TaskCardFace facts={BEGINNING} isDisabled line="Starting" span={formatClock(now - startedAt.getTime())} title={name} />
}

type MadeTaskCardProps = Omit<TaskCardRowProps, 'from'> & { sessionId: string }

function MadeTaskCard({ from, ...card }: MadeTaskCardProps & Pick<TaskCardRowProps, 'from'>) {
  const { TaskRead = RecordedTaskRead } = useTurnPieces()
  return (
    <TaskRead from={from} sessionId={card.sessionId} startedAt={card.startedAt}>
      {(facts) => <ToldTaskCard {...card} facts={facts} />}
    </TaskRead>
  )
}

function ToldTaskCard({ facts, name, sessionId, showsWork, startedAt }: MadeTaskCardProps & { facts: TaskCardFacts | undefined }) {
  const { openTask } = useTurnPieces()
  const isShown = useContext(ShownTaskContext) === sessionId
  const isWorking = facts?.working ?? false
  const now = useTicking(isWorking)
  const span = isWorking
    ? formatClock(now - (facts?.startedAt ?? startedAt).getTime())
    : facts?.ranMs === undefined
      ? ''
      : formatSpan(facts.ranMs)
  return (
    <TaskCardFace
      facts={facts}
      isShown={isShown}
      line={facts && taskLine(facts, showsWork)}
      onOpen={openTask && !facts?.gone ? () => openTask(sessionId) : undefined}
      span={span}
      title={(!facts?.gone && facts?.title) || (name ?? 'Task')}
    />
  )
}

/** Says what a task is doing, or how it ended. */
export function taskLine(facts: TaskCardFacts, showsWork = true): string {
  if (facts.gone) return 'Belongs to the chat this one branched from'
  if (facts.working) return (showsWork && facts.step) || 'Thinking'
  if (facts.ended) return facts.ended
  if (facts.waiting) return 'Waiting for you'
  if (facts.failed) return 'Didn’t finish'
  if (facts.stopped) return 'Stopped'
  return facts.handedOn ? 'Continued with the next message' : 'Done'
}

type TaskCardFaceProps = {
  facts: TaskCardFacts | undefined
  isDisabled?: boolean
  /** The task's page is open beside the chat. */
  isShown?: boolean
  line?: ReactNode
  onOpen?: () => void
  span?: string
  title: string
}

function TaskCardFace({ facts, isDisabled = false, isShown = false, line, onOpen, span, title }: TaskCardFaceProps) {
  const face = (
    <>
      <TaskMark facts={facts} />
      <span className="min-w-0 flex-1">
        <span className="block truncate text-sm font-medium">{title}</span>
        <span className={cn('flex min-w-0 items-center text-xs', isShown ? 'text-soft-foreground' : 'text-muted-foreground')}>
          <span className="truncate">{line ?? '\u00a0'}</span>
          {facts?.working && <WorkingDots />}
        </span>
      </span>
      {span && <span className="shrink-0 self-center text-xs text-muted-foreground tabular-nums">{span}</span>}
      {onOpen && (
        <ChevronRight absoluteStrokeWidth aria-hidden className="shrink-0 self-center text-muted-foreground" size={14} strokeWidth={1.5} />
      )}
    </>
  )
  const look = cn(
    'flex w-full min-w-0 items-start gap-2.5 rounded-xl px-3 py-2.5 text-left select-none',
    isShown ? 'bg-brand-soft' : 'bg-card shadow-sm',
  )
  if (!onOpen || isDisabled)
    return (
      <div aria-disabled={isDisabled || undefined} className={look} data-slot="task-card">
        {face}
      </div>
    )
  return (
    <button className={cn(look, 'transition-colors', !isShown && 'hover:bg-accent')} data-slot="task-card" onClick={onOpen} type="button">
      {face}
    </button>
  )
}

export const WorkingDots = () => (
  <span aria-hidden className="ml-1 inline-flex shrink-0 gap-0.5" data-slot="working-dots">
    {[0, 200, 400].map((delay) => (
      <span className="size-[3px] rounded-full bg-current motion-safe:animate-pulse" key={delay} style={{ animationDelay: `${delay}ms` }} />
    ))}
  </span>
)
