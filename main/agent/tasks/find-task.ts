import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { listChildTasks, type Task } from './child-tasks.ts'

/** Finds the chat's task by its handle, session or title. Throws if there is none, and suggests a similar one. */
export async function requireChild(word: string, { chatId }: { chatId: ChatId }): Promise<Task> {
  const wanted = word.trim().toLowerCase()
  if (!wanted) throw new Error('a task id (t1) is required. See `tesselwick task list`.')
  const tasks = await listChildTasks(chatId)
  const found =
    tasks.find(({ handle, id }) => handle === wanted || id === word) ?? tasks.find(({ title }) => title.trim().toLowerCase() === wanted)
  if (found) return found
  const near = nearestChild(word, tasks)
  const guess = near ? ` Did you mean ${near.handle} ("${near.title}")?` : ''
  throw new Error(`no task "${word}" of yours.${guess} See \`tesselwick task list\`.`)
}

/** Returns the task whose title shares the most words with the given text, if it shares more than half of them. */
export function nearestChild(word: string, tasks: readonly Task[]): Task | undefined {
  const wanted = new Set(piecesOf(word).filter((piece) => piece.length > 2))
  let nearest: { shared: number; task?: Task } = { shared: 0 }
  for (const task of tasks) {
    const shared = piecesOf(task.title).filter((piece) => wanted.has(piece)).length
    if (shared > nearest.shared) nearest = { shared, task }
  }
  return nearest.shared * 2 > wanted.size ? nearest.task : undefined
}

const piecesOf = (text: string) => text.toLowerCase().split(/[^a-z0-9]+/)

/** Whether a later word names another task, and not a process of the first one. */
export const namesATask = (word: string): boolean => !/^(?:bg_|%)\d+$/.test(word.trim())
