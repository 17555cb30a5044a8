import { memo, useState } from 'react'
import { rowLabelOf, stepLine } from '@tesselwick/workspace/lib/transcript/step-lines.ts'
import type { ActivityRow, TurnStep } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { useReleaseAutoScroll } from '../../../../kit/tools/transcript-scroll.ts'
import {
  Badges,
  countsLine,
  currentStep,
  isWarned,
  liveDetail,
  MidDot,
  RollingText,
  rollKeyOf,
  RowLine,
  RowThread,
  StepDetail,
  StepMark,
  StepRow,
} from '../activity-row/index.ts'
import { formatClock, useTicking } from '../time.ts'
import { WorkingMark } from '../working-mark/working-mark.tsx'
import { Fold } from './fold.tsx'
import { useTurnPieces } from './turn-pieces.ts'
import { useWasLive } from './use-was-live.ts'

type ActivityViewProps = {
  chatId?: string
  row: ActivityRow
  isLive: boolean
  /** What the last call says if it can't go on by itself. */
  waits?: string
  /** More work follows. */
  goesOn?: boolean
  /** The agent has moved on since, so an error in this activity needs nobody's attention. */
  isPassed?: boolean
}

/** Several calls of the agent in one row. While the agent works on them, a second line says what it is doing. */
export const ActivityView = memo(
  function ActivityView({ chatId, goesOn, isLive, isPassed = false, row, waits }: ActivityViewProps) {
    const [isOpen, setOpen] = useState(false)
    const releaseAutoScroll = useReleaseAutoScroll()
    const wasLive = useWasLive(isLive)
    const { WorkCards } = useTurnPieces()
    const calls = row.steps.filter(({ tool }) => tool !== 'reasoning')
    const last = currentStep(calls)
    const shown = last ?? row.steps.at(-1)
    const warns = shown && isWarned(shown) && !(isPassed && !shown.blocked)
    const label = row.title ?? (last ? stepLine(last) : rowLabelOf(row))
    return (
      <>
        <RowLine
          detail={isLive || wasLive ? <LiveLine isLive={isLive} label={label} row={row} waits={waits} /> : undefined}
          goesOn={goesOn}
          isLive={isLive}
          isOpen={isOpen}
          label={label}
          mark={isLive ? <WorkingMark isResting={waits !== undefined} /> : <StepMark arrives={wasLive} step={shown} warns={warns} />}
          onClick={() => {
            releaseAutoScroll()
            setOpen(!isOpen)
          }}
          places={<Badges apps={row.apps} sites={row.sites} steps={row.steps} />}
          rowId={row.id}
        >
          {isOpen && <ActivitySteps chatId={chatId} steps={row.steps} />}
        </RowLine>
        {WorkCards && <WorkCards chatId={chatId} isLive={isLive} row={row} />}
      </>
    )
  },
  (before, now) =>
    before.chatId === now.chatId &&
    before.goesOn === now.goesOn &&
    before.isLive === now.isLive &&
    before.isPassed === now.isPassed &&
    before.waits === now.waits &&
    isSameActivity(before.row, now.row),
)

/** A single call opens into its details, several into a row each. */
function ActivitySteps({ chatId, steps }: { chatId?: string; steps: TurnStep[] }) {
  if (steps.length === 1) return <StepDetail chatId={chatId} step={steps[0]} />
  return (
    <RowThread className="pl-7">
      {steps.map((step, index) => (
        <StepRow chatId={chatId} goesOn={index < steps.length - 1} key={step.metadata.id} step={step} />
      ))}
    </RowThread>
  )
}

function LiveLine({ isLive, label, row, waits }: Pick<ActivityViewProps, 'isLive' | 'row' | 'waits'> & { label: string }) {
  const now = useTicking(isLive && !waits)
  const current = currentStep(row.steps)
  const words = waits ?? liveDetail(label, current, current)
  // The counts show that a long command is making progress.
  const counts = countsLine(row.counts)
  return (
    <Fold as="span" isClosed={!isLive}>
      <span className="flex min-w-0 items-center">
        <RollingText rollKey={rollKeyOf(words)}>{counts && !waits ? `${words} · ${counts}` : words}</RollingText>
        {!waits && (
          <span className="ml-1 shrink-0">
            <MidDot />
            {formatClock(now - row.steps[0].metadata.createdAt.getTime())}
          </span>
        )}
      </span>
    </Fold>
  )
}

/** Each new piece of a reply rebuilds the rows of its turn, mostly from the same steps. */
const isSameActivity = (a: ActivityRow, b: ActivityRow) =>
  a === b || (a.title === b.title && a.steps.length === b.steps.length && a.steps.every((step, at) => step === b.steps[at]))
