/*
 * Closes a hosted page once its owner, held in an earlier run, is in neither tab list.
 */
import { useAtomValue } from 'jotai'
import { useEffect, useRef } from 'react'
import { ownerOfHostGroup } from '../../../../shared/tab-groups.ts'
import { appTabsAtom } from '../../../common/tabs/app-tabs/app-tabs-atom.ts'
import { useWindowTabs } from '../../../common/tabs/window-tabs/use-window-tabs.ts'
import { strandedHostedPages } from './hosted-pages.ts'

/** Closes the pages of HTML files whose tab was closed. Use it once per window. */
export function useCloseStrandedHostedPages(): void {
  const { allTabs, close } = useWindowTabs()
  const strip = useAtomValue(appTabsAtom).tabs
  const seen = useRef<ReadonlySet<string>>(new Set())
  useEffect(() => {
    // Hosted pages are left out, so that only a tab that can own a page counts as held.
    const owners = allTabs.filter(({ group }) => group === undefined || ownerOfHostGroup(group) === undefined)
    const held = new Set([...owners, ...strip].map(({ id }) => id))
    // Grows before the check and never shrinks, so an owner that is missing now is still known
    // from before.
    seen.current = seen.current.union(held)
    for (const id of strandedHostedPages(allTabs, { held, seen: seen.current })) close(id)
  }, [allTabs, close, strip])
}
