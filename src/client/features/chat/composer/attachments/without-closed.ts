import { folderLabel } from '../../../../../shared/host-path.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'

/** Returns those of the paths that the person's account may not open. */
export type ClosedPaths = (paths: string[]) => Promise<string[]>

/** Returns the paths that the person's account may open, and tells the person about the others. An agent has no further rights. */
export async function withoutClosed(paths: readonly string[], closedPaths: ClosedPaths): Promise<string[]> {
  // If this can't be checked, the agent will find out.
  const closed = paths.length ? await closedPaths(Array.from(paths)).catch((): string[] => []) : []
  for (const path of closed) toast.error(`Couldn’t attach “${folderLabel(path)}”`, { description: 'You don’t have permission to open it.' })
  return paths.filter((path) => !closed.includes(path))
}
