/*
 * Turns a chat's tasks into rows, narrows them by state and date, and prints them as an aligned
 * text table. `listRowsOf` does all the reading, while `selectTasks` and `renderTaskList` only
 * compute from its rows. The renderer takes the selection rather than bare rows, because it also
 * has to tell how many matches the limit left out. Nothing is sorted here, so rows keep the order
 * of the tasks passed in.
 */
import type { TaskStanding } from '@tesselwick/workspace/lib/transcript/listed-task.ts'
import { openAsksUntil } from '../../../agent-tools/asks/open-asks.ts'
import { leftRunning } from '../../../shell/processes/background/session-processes.ts'
import { isAtWork, type Task } from '../child-tasks.ts'
import { readTask, taskStatus } from '../status/task-status.ts'
import { formatAge } from './times.ts'

export type TaskListRow = {
  /** The task's handle. */
  id: string
  isRunning: boolean
  /** How many of the task's background processes are still running. */
  leftRunning: number
  line: string
  status: TaskStanding['kind']
  title: string
  updatedAt: Date
}

type TaskListQuery = { running?: boolean; since?: Date; until?: Date; all?: boolean; limit?: number }
/** `total` is how many tasks match, and `omitted` how many of these the limit leaves out. */
export type TaskSelection = { shown: TaskListRow[]; omitted: number; total: number }

const WINDOW = 25

export async function listRowsOf(tasks: readonly Task[]): Promise<TaskListRow[]> {
  // The first task's chat stands for all of them, so the tasks must belong to one chat.
  const chatId = tasks.at(0)?.chatId
  if (!chatId) return []
  // Read once, so that all rows are judged against the same asks.
  const { asks } = await openAsksUntil(chatId)
  return Promise.all(
    tasks.map(async (task): Promise<TaskListRow> => {
      const { kind, line } = taskStatus(await readTask(task), { chatId, sessionId: task.id }, asks)
      const { handle, id, title, updatedAt } = task
      return { id: handle, isRunning: isAtWork(chatId, id), leftRunning: leftRunning(id).length, line, status: kind, title, updatedAt }
    }),
  )
}

/** Returns the requested tasks. The limit applies after the filters, so that a date range can reach every task. */
export function selectTasks(
  rows: readonly TaskListRow[],
  { all = false, limit = WINDOW, running = false, since, until }: TaskListQuery,
): TaskSelection {
  const matches = rows.filter(
    ({ isRunning, updatedAt }) => (!running || isRunning) && (!since || updatedAt >= since) && (!until || updatedAt <= until),
  )
  // A negative limit would make `slice` count from the end, so it becomes 0. With 40 matches and
  // the default limit, 25 are shown and 15 omitted.
  const shown = matches.slice(0, all ? matches.length : Math.max(0, limit))
  return { shown, omitted: matches.length - shown.length, total: matches.length }
}

export function renderTaskList({ omitted, shown, total }: TaskSelection, now = Date.now()): string {
  if (!total) return 'No tasks match.\n'
  // Decided for the whole table, because cells are matched to column widths by index and each row
  // needs the same number of them.
  const hasBackground = shown.some((row) => row.leftRunning > 0)
  const cells = shown.map((row) => [
    row.id,
    row.status,
    ...(hasBackground ? [row.leftRunning ? `${row.leftRunning} in background` : ''] : []),
    row.updatedAt.toISOString().slice(0, 10),
    `${formatAge(now - row.updatedAt.getTime())} ago`,
    row.line ? `${row.title} · ${row.line}` : row.title,
  ])
  const widths = cells.reduce<number[]>((widest, row) => row.map((cell, index) => Math.max(widest[index] ?? 0, cell.length)), [])
  const lines = cells.map((row) => row.map((cell, index) => (index < row.length - 1 ? cell.padEnd(widths[index]) : cell)).join('  '))
  // The empty last item gives the closing newline. With a limit of 0 there are no rows, so the
  // separating blank line is dropped too.
  return [...lines, ...(omitted ? [...(shown.length ? [''] : []), moreLine(omitted)] : []), ''].join('\n')
}

const moreLine = (omitted: number) =>
  `${omitted} more ${omitted === 1 ? 'matches' : 'match'}: \`--all\` or a larger \`--limit\` shows them.`
