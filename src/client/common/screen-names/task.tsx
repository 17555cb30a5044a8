/*
 * Describes the tab of one task and the tab of the task list, both under Chat in the rail. When
 * either gets a screen of kind `unknown`, it presents it as a new tab.
 */
import { ListTree } from 'lucide-react'
import type { ShownScreen } from '../../../shared/screens/screens.ts'
import type { ScreenNames, WindowScreen } from './window-screen.ts'

type TaskScreen = Extract<ShownScreen, { kind: 'task' | 'unknown' }>
type TasksScreen = Extract<ShownScreen, { kind: 'tasks' | 'unknown' }>

/**
 * A task without an entry in `taskTitles` is called "Task".
 */
const titleOf = (screen: TaskScreen, { taskTitles }: ScreenNames) =>
  screen.kind === 'task' ? (taskTitles?.[screen.task] ?? 'Task') : 'New tab'

export const task: WindowScreen<TaskScreen> = {
  place: 'chat',
  icon: () => <ListTree absoluteStrokeWidth strokeWidth={1.5} />,
  title: titleOf,
  // Without a chat, the `chat` key is left out entirely.
  location: (screen, names) =>
    screen.kind === 'task'
      ? { kind: 'task', title: titleOf(screen, names), ...(screen.chat && { chat: screen.chat }) }
      : { kind: 'newTab' },
}

export const tasks: WindowScreen<TasksScreen> = {
  place: 'chat',
  icon: () => <ListTree absoluteStrokeWidth strokeWidth={1.5} />,
  title: ({ kind }) => (kind === 'tasks' ? 'Tasks' : 'New tab'),
}
