import type { StepPart } from '@tesselwick/workspace/lib/transcript/step-part.ts'
import { toolLook } from '@tesselwick/workspace/lib/transcript/tools.ts'

/** What a tool's call is doing while it runs, in words. */
const getToolStreamingLabel = (tool: string): string | undefined =>
  tool === 'reasoning' ? undefined : toolLook(tool).workingLabel || undefined

/** The step that a row is at. Later calls may already be written and waiting for their turn. */
export const currentStep = <Step extends Pick<StepPart, 'status'>>(steps: readonly Step[]): Step | undefined =>
  steps.findLast(({ status }) => status === 'running' || status === 'writing') ?? steps.at(-1)

/** A key that tells one detail from the next. It ignores a rising count of lines. */
export const rollKeyOf = (detail: string): string => detail.replace(/\d+ lines?$/, '')

/**
 * The words under a working row. They never repeat the row's label, and are never empty, so that the row keeps its height as they change.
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
