import { memo, useState } from 'react'
import { stepLine } from '@tesselwick/workspace/lib/transcript/step-lines.ts'
import type { TurnStep } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { useReleaseAutoScroll } from '../../../../kit/tools/transcript-scroll.ts'
import { Badges } from './badges.tsx'
import { RowLine } from './row-line.tsx'
import { StepDetail } from './step-detail.tsx'
import { StepMark } from './step-mark.tsx'

type StepRowProps = {
  chatId?: string
  step: TurnStep
  label?: string
  opensByItself?: boolean
  /** The next row continues the same work. */
  goesOn?: boolean
}

/** One call or thought of the agent. Its details are loaded only once it is opened. */
export const StepRow = memo(function StepRow({ chatId, goesOn, label, opensByItself = false, step }: StepRowProps) {
  const [chosen, setChosen] = useState<boolean>()
  const releaseAutoScroll = useReleaseAutoScroll()
  const isOpen = chosen ?? opensByItself
  const { apps, sites } = placesOf(step)
  return (
    <RowLine
      goesOn={goesOn}
      isOpen={isOpen}
      label={label ?? stepLine(step)}
      mark={<StepMark step={step} />}
      onClick={() => {
        releaseAutoScroll()
        setChosen(!isOpen)
      }}
      places={<Badges apps={apps} sites={sites} steps={[step]} />}
      rowId={step.metadata.id}
    >
      {isOpen && <StepDetail chatId={chatId} step={step} />}
    </RowLine>
  )
})

/** The apps and sites that a step used, without duplicates. */
function placesOf({ facts, sites = [] }: TurnStep): { apps: string[]; sites: string[] } {
  return {
    apps: [...new Set((facts?.apps ?? []).map(({ app }) => app))],
    sites: [...new Set([...sites, ...(facts?.hosts ?? [])])],
  }
}
