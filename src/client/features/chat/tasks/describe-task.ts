import type { ListedTask } from '@tesselwick/workspace/lib/transcript/listed-task.ts'
import type { TaskInView } from '../../../common/tabs/tab-surface.ts'

/** Describes a task for the agent that started it. */
export const describeTask = ({ handle, status, title }: Pick<ListedTask, 'handle' | 'status' | 'title'>): TaskInView =>
  status.kind === 'running' ? { id: handle, status: 'working', step: status.line, title } : { id: handle, status: 'done', title }
