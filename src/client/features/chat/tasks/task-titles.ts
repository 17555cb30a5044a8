import { useAtomValue } from 'jotai'
import { useMemo } from 'react'
import { tasksOfHref } from '../../../../shared/screen-routes.ts'
import { useTaskTitlesOf, type TaskTitles } from '../../../common/chats/tasks-query.ts'
import { appTabsAtom } from '../../../common/tabs/app-tabs/app-tabs-atom.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'

/** The titles of the tasks in the window's tabs, by session. Only loads the lists of chats whose tasks are open in a tab. */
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
