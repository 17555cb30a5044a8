import { useAtomValue } from 'jotai'
import { useMemo } from 'react'
import { tasksOfHref } from '../../../shared/screen-routes.ts'
import { useTaskTitlesOf, type TaskTitles } from '../task/tasks-query.ts'
import { appTabsAtom } from './app-tabs/app-tabs-atom.ts'
import { windowTabsAtom } from './use-window-tabs/window-tabs-atom.ts'

/** What the tasks are called that the window's tabs stand on, by their sessions. Chats of which no tab shows a task are not asked. */
export function useTaskTitles(): TaskTitles {
  const strip = useAtomValue(appTabsAtom).tabs
  const groups = useAtomValue(windowTabsAtom).tabs
  const tasks = useMemo(() => {
    const addresses = [...strip.map(({ pathname }) => pathname), ...groups.flatMap((tab) => (tab.kind === 'screen' ? tab.href : []))]
    return addresses.flatMap((address) => {
      const { chat, task } = tasksOfHref(address) ?? {}
      return chat && task ? [{ chat, task }] : []
    })
  }, [groups, strip])
  return useTaskTitlesOf(tasks)
}
