/*
 * Turns the address of a strip tab into a title and icon, and lists the closed tabs that can be
 * reopened. One hook gathers names and tab state into a single lookup function; the other filters
 * the closed tabs and runs that lookup over them. Rows of the filtered list don't match positions
 * in `recentlyClosed`, so each kept tab carries its original index for reopening.
 */
import { useAtomValue } from 'jotai'
import { useCallback, useContext, useMemo, type ReactNode } from 'react'
import { onceEach } from '@tesselwick/shared/once-each.ts'
import { browserTargetOf } from '../../../shared/browser/targets.ts'
import { matchScreen } from '../../../shared/screen-routes.ts'
import { siteGroupOf } from '../../../shared/tab-groups.ts'
import { useAppsBySlug } from '../../features/apps/apps-by-slug.ts'
import { appTabsAtom } from '../../common/tabs/app-tabs/app-tabs-atom.ts'
import { putAwaySitesAtom } from '../../common/tabs/app-tabs/sites.ts'
import { useStripActions } from '../../common/tabs/app-tabs/use-app-tabs.ts'
import { PageTabIcon, RefusedMark } from '../../features/browser/page-capture-mark/page-tab-icon.tsx'
import { TabIcon } from '../../common/pages/tab-icon.tsx'
import { useFileTabTitles, VolumesContext } from '../../common/tabs/file-tab-titles.ts'
import type { ScreenNames } from '../../common/screen-names/window-screen.ts'
import { screenPresentation } from '../../common/screen-names/window-screens.tsx'
import { selectedTabIn, tabsIn } from '../../common/tabs/model/group-model.ts'
import { isGoneSite, isTabInteresting } from '../../common/tabs/model/strip-model.ts'
import { windowTabsAtom } from '../../common/tabs/window-tabs/window-tabs-atom.ts'

/** The title and icon of a strip tab. `url` is set for web pages. */
export type TabPresentation = { title: string; icon: ReactNode; url?: string }
type Titles = { chatTitles?: ScreenNames['chatTitles']; childTitles?: ScreenNames['taskTitles'] }

/** Returns a function that gives the title and icon for a tab's address. The function changes only when one of the names does. */
export function useAppTabPresentation({ chatTitles, childTitles }: Titles): (address: string) => TabPresentation {
  const { recentlyClosed, tabs } = useAtomValue(appTabsAtom)
  // Include closed tabs, which are listed by their last name.
  const fileTitles = useFileTabTitles([...tabs, ...recentlyClosed].map(({ pathname }) => pathname))
  const volumes = useContext(VolumesContext)
  const appsBySlug = useAppsBySlug()
  const windowTabs = useAtomValue(windowTabsAtom)
  const putAway = useAtomValue(putAwaySitesAtom)
  return useMemo(() => {
    // Names that aren't available are left out, rather than set to undefined.
    const names: ScreenNames = {
      appsBySlug,
      ...(chatTitles && { chatTitles }),
      ...(childTitles && { taskTitles: childTitles }),
      ...(fileTitles && { fileTitles }),
      ...(volumes && { volumes }),
    }
    const present = (address: string): TabPresentation => {
      const screen = matchScreen(address)
      if (screen.kind === 'chat') {
        // A chat keeps its own title. Only its icon is wrapped, with the browser targets of the
        // tabs in the chat's group.
        const { icon, ...named } = screenPresentation(address, names)
        const pages = tabsIn(windowTabs, screen.chat).map(({ id }) => browserTargetOf(id))
        return { ...named, icon: <RefusedMark pages={pages}>{icon}</RefusedMark> }
      }
      if (screen.kind !== 'site') return screenPresentation(address, names)
      const group = siteGroupOf(screen.id)
      const open = tabsIn(windowTabs, group)
      // A site is presented by its selected tab, or by its first open one if none is selected.
      // With nothing open, the first tab put away for the group is used, so the site can still
      // show a page's title.
      const up = open.length ? (selectedTabIn(windowTabs, group) ?? open[0]) : putAway[group]?.[0]
      // This also covers a site with neither open nor put-away tabs, where `up` is undefined.
      if (up?.kind !== 'page') return screenPresentation(address, names)
      const { title, url } = up
      const icon = (
        <PageTabIcon pages={open.map(({ id }) => browserTargetOf(id))}>
          <TabIcon url={url} />
        </PageTabIcon>
      )
      // An empty title falls through to the host name, and then to 'Page' if the url is missing or
      // can't be parsed.
      return { title: title || hostOf(url) || 'Page', icon, ...(url !== undefined && { url }) }
    }
    // Unchanged tabs don't render again.
    return onceEach(present)
  }, [appsBySlug, chatTitles, childTitles, fileTitles, putAway, volumes, windowTabs])
}

/**
 * `URL.parse` returns null for an invalid address instead of throwing, so the result is then
 * undefined.
 */
const hostOf = (url: string | undefined) => url && URL.parse(url)?.hostname

/** The closed tabs that can be reopened, newest first. */
export function useClosedAppTabs(titles: Titles) {
  const { recentlyClosed } = useAtomValue(appTabsAtom)
  const putAway = useAtomValue(putAwaySitesAtom)
  const presentationOf = useAppTabPresentation(titles)
  const { reopen } = useStripActions()
  // The index is taken before filtering. If the first of three closed tabs is filtered out, row 0
  // has entry 1, and `firstIsReopenedByKey` is false.
  const reopenable = useMemo(
    () =>
      recentlyClosed.map((tab, entry) => ({ entry, tab })).filter(({ tab }) => isTabInteresting(tab) && !isGoneSite(tab.pathname, putAway)),
    [putAway, recentlyClosed],
  )
  return {
    closed: useMemo(() => reopenable.map(({ tab }) => presentationOf(tab.pathname)), [presentationOf, reopenable]),
    /** Whether the shortcut for reopening tabs would reopen the first of them. */
    firstIsReopenedByKey: reopenable[0]?.entry === 0,
    reopen: useCallback(
      (row: number) => {
        // Maps the row back to its index in `recentlyClosed`. A row that doesn't exist is ignored.
        const closed = reopenable[row]
        if (closed) reopen(closed.entry)
      },
      [reopen, reopenable],
    ),
  }
}
