import { folderLabel } from '../../../../shared/host-path.ts'
import { toast } from '../../ui/toast/index.ts'

/** Tells which of some paths the person's account may not open. */
export type ClosedPaths = (paths: string[]) => Promise<string[]>

/** Those of the paths that the account may open: an agent has no other rights. The person is told of the others. */
export async function withoutClosed(paths: readonly string[], closedPaths: ClosedPaths): Promise<string[]> {
  // Where nobody can tell, the agent will.
  const closed = paths.length ? await closedPaths(Array.from(paths)).catch((): string[] => []) : []
  for (const path of closed) toast.error(`Couldn’t attach “${folderLabel(path)}”`, { description: 'You don’t have permission to open it.' })
  return paths.filter((path) => !closed.includes(path))
}
