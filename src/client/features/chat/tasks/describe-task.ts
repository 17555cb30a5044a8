/*
 * Reduces a task's state to working, unfinished or done.
 */
import type { ListedTask } from '@tesselwick/workspace/lib/transcript/listed-task.ts'
import type { TaskInView } from '../../../common/tabs/tab-surface.ts'

/** Describes a task for the agent that started it. */
export function describeTask({
  handle,
  status,
  stoppedBy,
  title,
}: Pick<ListedTask, 'handle' | 'status' | 'stoppedBy' | 'title'>): TaskInView {
  if (status.kind === 'running') return { id: handle, status: 'working', step: status.line, title }
  // A task that somebody stopped counts as unfinished, even if its status isn't "failed".
  return { id: handle, status: stoppedBy || status.kind === 'failed' ? 'unfinished' : 'done', title }
}
