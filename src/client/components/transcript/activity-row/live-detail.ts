import type { StepPart } from '@tesselwick/workspace/lib/transcript/step-part.ts'
import { toolLook } from '@tesselwick/workspace/lib/transcript/tools.ts'

/** What a call of a tool is doing while it is in flight. */
const getToolStreamingLabel = (tool: string): string | undefined =>
  tool === 'reasoning' ? undefined : toolLook(tool).workingLabel || undefined

/** The call that a row is at: others may be written already, and wait for their turn. */
export const currentStep = <Step extends Pick<StepPart, 'status'>>(steps: readonly Step[]): Step | undefined =>
  steps.findLast(({ status }) => status === 'running' || status === 'writing') ?? steps.at(-1)

/** What tells one detail from the next. A count that rises is no new one. */
export const rollKeyOf = (detail: string): string => detail.replace(/\d+ lines?$/, '')

/**
 * The words under a row that is working. They never repeat the row's own, and there are always some: the row keeps its height
 * while they change.
 */
export function liveDetail(
  label: string,
  current: Pick<StepPart, 'explanation'> | undefined,
  lastStep: Pick<StepPart, 'shows' | 'status' | 'tool'> | undefined,
): string {
  const isRunning = lastStep?.status === 'running' || lastStep?.status === 'writing'
  const said = [current?.explanation, isRunning ? getToolStreamingLabel(lastStep.tool) : undefined].find(
    (words) => words && words !== label,
  )
  const lines = isRunning && lastStep.shows?.kind === 'file' ? lastStep.shows.lines : undefined
  if (lines !== undefined) {
    const count = `${lines} ${lines === 1 ? 'line' : 'lines'}`
    return said ? `${said} · ${count}` : count
  }
  return said ?? (isRunning && lastStep.tool !== 'reasoning' ? 'Working' : 'Thinking')
}
