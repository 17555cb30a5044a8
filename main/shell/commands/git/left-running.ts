import { readMarkedPrograms } from '../../processes/left/marked-programs.ts'
import { runName } from '../../processes/left/program-marks.ts'
import { isLauncher, processExists } from '../../processes/signals.ts'

let known: readonly number[] = []

/** Whether any program that an agent has started still runs. Lists all processes only if none of those runs that did the last time. */
export async function isLeftRunning(): Promise<boolean> {
  if (known.some(processExists)) return true
  const programs = await readMarkedPrograms()
  known = programs.flatMap((program) => (program.run === runName() && program.sessionId && !isLauncher(program) ? program.pid : []))
  return known.length > 0
}
