/*
 * Tells the window how a task's tab is named, marked and placed, for a known task as well as for
 * an unknown screen.
 */
import { ListChecks } from 'lucide-react'
import type { ShownScreen } from '../../../shared/screens/screens.ts'
import type { ScreenNames, WindowScreen } from './window-screen.ts'

type TaskScreen = Extract<ShownScreen, { kind: 'task' | 'unknown' }>

/**
 * A task whose title is not among the names, or for which no titles are given at all, is called
 * "Task".
 */
const titleOf = (screen: TaskScreen, { taskTitles }: ScreenNames) =>
  screen.kind === 'task' ? (taskTitles?.[screen.task] ?? 'Task') : 'New tab'

export const task: WindowScreen<TaskScreen> = {
  place: 'chat',
  icon: () => <ListChecks />,
  title: titleOf,
  // Takes its title from the same function as the tab, so the two cannot differ.
  location: (screen, names) => (screen.kind === 'task' ? { kind: 'task', title: titleOf(screen, names) } : { kind: 'newTab' }),
}
