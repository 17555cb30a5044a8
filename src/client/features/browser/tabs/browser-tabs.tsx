import { useAtom, useAtomValue, useSetAtom, useStore } from 'jotai'
import { useCallback, useEffect, useMemo, useRef } from 'react'
import { skipToken, useQuery } from '@tanstack/react-query'
import { createPortal } from 'react-dom'
import { pageEditTabsAtom } from '../page-editor/edited-pages.ts'
import { type BrowserTargetId, browserTargetOf } from '../../../../shared/browser/targets.ts'
import { fileHref } from '../../../../shared/screen-routes.ts'
import { hostGroupOf, isSiteGroup, ownerOfHostGroup, pageHrefOf } from '../../../../shared/tab-groups.ts'
import { ActiveTabProvider } from '../../../kit/hooks/active-tab.ts'
import { mayLeavePage } from '../../../common/pages/may-leave.ts'
import { getGuest, onGuestChanged, pooledGuest, takeKeyboardOnArrival } from '../../../common/pages/pool.ts'
import { useBrowserTargets } from '../../../common/pages/use-guest.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { siteIconChanged } from '../../../common/links/iconless-sites.ts'
import { useTheme } from '../../../common/base/theme-provider.tsx'
import { appTabsAtom } from '../../../common/tabs/app-tabs/app-tabs-atom.ts'
import { useStripActions } from '../../../common/tabs/app-tabs/use-app-tabs.ts'
import { provideBrowserTabs } from '../../../common/tabs/openers/browser-tabs.ts'
import { onPage, patchPage, reopenPage, restoreGroup, selectedTabIn } from '../../../common/tabs/model/group-model.ts'
import { filePathOf, type WindowTab } from '../../../common/tabs/model/window-tab.ts'
import { groupOnScreenAtom } from '../../../common/tabs/window-tabs/group-on-screen.ts'
import { useWindowTabActions } from '../../../common/tabs/window-tabs/use-window-tabs.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'
import { hostLoads } from '../hosted-page/host-loads.ts'
import { reopenedToAsk } from '../hosted-page/hosted-pages.ts'
import { useCloseStrandedHostedPages } from '../hosted-page/use-close-stranded-hosted-pages.ts'
import { useUndrawnHostedSteps } from '../hosted-page/use-undrawn-hosted-steps.ts'
import { useChord } from '../../../common/base/rpc/command-stream.ts'
import { PageEditSession } from '../page-editor/page-edit-session.tsx'
import { editEnds, isEditablePage, togglePageOnScreen } from '../page-editor/page-edits.ts'
import { pageHostsAtom } from '../panel/page-hosts.ts'
import { audiblePagesAtom } from './audible-pages.ts'
import { createBrowserTabs } from './create-browser-tabs.ts'
import { everyPageId, NO_GUESTS, putAwayGuests, reconcileGuests } from './reconcile-guests.ts'
import { UpdatedNote, UpdatedOffer } from '../../documents/viewers/states/updated-note.tsx'
import { useUpdatedNote } from '../../documents/viewers/states/use-updated-note.ts'
import { useOutdatedPage } from './outdated-page.ts'
import { reloadKeepingScroll } from './reload-keeping-scroll.ts'
import { putAwaySitesAtom, siteGroupsInOtherWindows } from '../../../common/tabs/app-tabs/sites.ts'
import { siteGroupsOfTabs } from '../../../common/tabs/model/strip-model.ts'
import { groupsMovedAway } from '../../../common/tabs/moved-groups.ts'
import { leavingSites } from './leaving-sites.ts'

/** Keeps the window's page tabs and their live pages in sync. Use it once per window. */
export function BrowserTabs() {
  useProvidedTabs()
  usePagesToldToTabs()
  usePageIconsKept()
  usePagesHeard()
  useSitesClosed()
  useGuestsOfTabs()
  useCloseStrandedHostedPages()
  useUndrawnHostedSteps()
  useEditsArriving()
  return <FilePages />
}

function useProvidedTabs(): void {
  const store = useStore()
  const windowTabs = useWindowTabActions()
  const tabs = useMemo(
    () =>
      createBrowserTabs({
        windowTabs,
        groupOnScreen: () => store.get(groupOnScreenAtom),
        openPage: (page) => rpcClient.workspace.browser.open.call(page),
        getGuest,
        takeKeyboardOnArrival,
        hasFocus: () => document.hasFocus(),
      }),
    [store, windowTabs],
  )
  useEffect(() => provideBrowserTabs(tabs), [tabs])
}

/** When a tab moves here from another window, continues editing the pages that were being edited there. */
function useEditsArriving(): void {
  const [{ tabs }, setStrip] = useAtom(appTabsAtom)
  const setEdits = useSetAtom(pageEditTabsAtom)
  useEffect(() => {
    const arrived = tabs.flatMap(({ editedPages = [] }) => editedPages)
    if (!arrived.length) return
    setEdits((edits) => ({ ...edits, ...Object.fromEntries(arrived.map((id) => [id, true as const])) }))
    setStrip((model) => ({ ...model, tabs: model.tabs.map(({ editedPages: _arrived, ...tab }) => tab) }))
  }, [setEdits, setStrip, tabs])
}

/** Copies each page's title, icon and address to its tab, which shows them and is restored from them. */
function usePagesToldToTabs(): void {
  const { apply } = useWindowTabActions()
  useEffect(
    () =>
      onGuestChanged((targetId) => {
        const { address, icons, stage, title } = getGuest(targetId)?.state() ?? {}
        if (address === undefined) return
        if (address.startsWith('about:')) {
          // Another page can write into an empty one, which must not seem to be where the tab was before.
          if (pooledGuest(targetId)?.hasArrived)
            apply((state) => patchPage(state, targetId, { favicon: undefined, title, url: 'about:blank' }))
          return
        }
        // Between two pages, there is no title or icon yet.
        if (stage === 'waiting' || (stage === 'committed' && !title)) return
        const favicon = icons?.find((icon) => /^https?:/i.test(icon))
        apply((state) => patchPage(state, targetId, { favicon, title, url: address }))
      }),
    [apply],
  )
}

/** Saves the icons that pages name as icons for their sites, for sites without a known icon. */
function usePageIconsKept(): void {
  const { resolvedTheme: theme } = useTheme()
  useEffect(() => {
    const told = new Set<string>()
    return onGuestChanged((targetId) => {
      const { address: pageUrl = '', icons: iconUrls = [], stage } = getGuest(targetId)?.state() ?? {}
      const host = /^https?:/i.test(pageUrl) && (stage === 'ready' || stage === 'idle') ? URL.parse(pageUrl)?.hostname : undefined
      const key = [host, ...iconUrls].join(' ')
      if (!host || !iconUrls.length || told.has(key)) return
      told.add(key)
      const kept = rpcClient.browser.rememberPageIcon.call({ iconUrls, pageUrl, theme })
      // If this fails, try again with the site's next page.
      void kept.then((isChanged) => isChanged && siteIconChanged(host)).catch(() => void told.delete(key))
    })
  }, [theme])
}

function usePagesHeard(): void {
  const setAudible = useSetAtom(audiblePagesAtom)
  useEffect(
    () =>
      onGuestChanged((targetId) => {
        const { isAudible = false, isMuted = false } = getGuest(targetId)?.state() ?? {}
        const isHeard = isAudible && !isMuted
        setAudible((heard) => {
          if (heard.has(targetId) === isHeard) return heard
          const others = heard.difference(new Set([targetId]))
          return isHeard ? others.union(new Set([targetId])) : others
        })
      }),
    [setAudible],
  )
}

/** Closes the pages that no tab has any more. Also tells the main process which pages tabs only keep in their history. */
function useGuestsOfTabs(): void {
  const attached = useBrowserTargets()
  const { tabs } = useAtomValue(windowTabsAtom)
  const wayBackOf = useClosedPages()
  const heldIds = useMemo(() => everyPageId(tabs), [tabs])
  const memo = useRef(NO_GUESTS)
  const before = useRef(tabs)
  const told = useRef<string>(undefined)

  useEffect(() => {
    const { close, memo: next } = reconcileGuests({ attached, heldIds, memo: memo.current })
    memo.current = next
    for (const targetId of close) {
      hostLoads.delete(targetId)
      // Ask again next time.
      const forget = () => void (memo.current = { ...memo.current, closing: memo.current.closing.difference(new Set([targetId])) })
      const comeBack = wayBackOf(targetId, before.current)
      const keep = () => {
        forget()
        comeBack?.()
      }
      rpcClient.workspace.browser.close
        .call({ targetId, mayAsk: comeBack !== undefined })
        .then((isClosed) => isClosed || keep())
        .catch(forget)
    }
    before.current = tabs
  }, [attached, heldIds, tabs, wayBackOf])

  const putAway = putAwayGuests({ attached, heldIds, tabs }).join('\n')
  useEffect(() => {
    if (putAway === (told.current ?? '')) return
    told.current = putAway
    const forget = () => void (told.current = undefined)
    rpcClient.browser.syncGuestsPutAway.call({ targetIds: putAway ? putAway.split('\n') : [] }).catch(forget)
  }, [putAway])
}

/**
 * Returns a function that restores the tab of a page closed a moment ago, for when the page asks something before it closes. Undefined if
 * the tab can't be restored.
 */
function useClosedPages(): (id: string, before: readonly WindowTab[]) => (() => void) | undefined {
  const store = useStore()
  const { apply } = useWindowTabActions()
  const strip = useStripActions()
  return useCallback(
    (id, before) => {
      const page = before.find((tab) => everyPageId([tab]).has(id))
      const group = page?.group
      const owner = group === undefined ? undefined : ownerOfHostGroup(group)
      if (reopenPage(store.get(windowTabsAtom), before, id))
        return () => {
          if (owner !== undefined) reopenedToAsk.add(id)
          apply((state) => reopenPage(state, before, id) ?? state)
        }
      if (page && owner !== undefined) {
        const path = filePathOf(page)
        // A tab that moved to another window isn't closed.
        if (path === undefined || !store.get(appTabsAtom).recentlyClosed.some((tab) => tab.id === owner)) return undefined
        return () => {
          reopenedToAsk.add(id)
          strip.reopenAt(fileHref(path))
          const { selectedId } = store.get(appTabsAtom)
          if (selectedId !== null) apply((state) => restoreGroup(state, hostGroupOf(selectedId), [page]))
        }
      }
      if (group === undefined || !isSiteGroup(group)) return undefined
      return () => {
        // The tab may have moved on from the page before it closed, so put it back at that page.
        const tabs = before.flatMap((tab) => (tab.group === group ? [onPage(tab, id)] : []))
        store.set(putAwaySitesAtom, (sites) => ({ ...sites, [group]: tabs }))
        strip.reopenAt(pageHrefOf(group))
      }
    },
    [apply, store, strip],
  )
}

/** Keeps each page that shows a file on this computer up to date with the file. */
function FilePages() {
  const state = useAtomValue(windowTabsAtom)
  const onScreen = useAtomValue(groupOnScreenAtom)
  const hosts = useAtomValue(pageHostsAtom)
  const attached = useBrowserTargets()
  const edited = useAtomValue(pageEditTabsAtom)
  useChord('editPage', togglePageOnScreen)
  const up = onScreen === undefined ? undefined : selectedTabIn(state, onScreen)
  return state.tabs.map((tab) => {
    const path = filePathOf(tab)
    if (path === undefined || !attached.has(browserTargetOf(tab.id))) return null
    const isShown = tab === up || hosts[tab.group ?? '']?.isActive === true
    const isEdited = edited[tab.id] && tab.kind === 'page' && isEditablePage(tab)
    return (
      // An edited page follows its file to another place.
      <ActiveTabProvider key={isEdited ? tab.id : `${tab.id} ${path}`} value={{ id: tab.id, isActive: isShown }}>
        {isEdited ? (
          <PageEditSession isShown={isShown} path={path} tabId={tab.id} target={browserTargetOf(tab.id)} />
        ) : (
          <FilePageReload isShown={isShown} path={path} target={browserTargetOf(tab.id)} />
        )}
      </ActiveTabProvider>
    )
  })
}

/**
 * Reloads a page when its file changes, or another one that it has loaded, and shows a note about it over the page. If the page may hold
 * what the person entered, only offers to reload it.
 */
function FilePageReload({ isShown, path, target }: { isShown: boolean; path: string; target: BrowserTargetId }) {
  const { mark, ...note } = useUpdatedNote()
  const { modifiedAt, version } = useQuery(liveOptions(rpcClient.files.live.info)({ input: { path } })).data ?? {}
  const newer = useQuery(liveOptions(rpcClient.files.newerThanPage)({ input: isShown ? { targetId: target } : skipToken })).data
  const seen = useRef<string>(undefined)
  const [isOutdated, setOutdated] = useOutdatedPage(target)
  const reload = useCallback(() => {
    const guest = getGuest(target)
    if (guest) void reloadKeepingScroll(guest)
  }, [target])
  const renew = useCallback(
    async (at: number) => {
      const isHeld = await rpcClient.browser.guest.holdsEntries.call({ targetId: target }).catch(() => false)
      if (isHeld) return setOutdated(true)
      reload()
      mark(at)
    },
    [mark, reload, setOutdated, target],
  )
  useEffect(() => getGuest(target)?.on('did-navigate', () => setOutdated(false)), [setOutdated, target])
  useEffect(() => {
    seen.current ??= version
    if (modifiedAt === undefined || version === seen.current) return undefined
    const over = new AbortController()
    void Promise.resolve(editEnds.get(target)).then((edited) => {
      if (over.signal.aborted) return
      seen.current = version
      if (!edited || modifiedAt < edited.since || edited.until < modifiedAt) void renew(modifiedAt)
    })
    return () => over.abort()
  }, [modifiedAt, renew, target, version])
  useEffect(() => {
    if (newer) void renew(newer.modifiedAt)
  }, [newer, renew])
  // Draw the note inside the page's container, because pages are painted over the window's own screens.
  const page = isShown ? pooledGuest(target)?.container : undefined
  const askToReload = () => void mayLeavePage(target).then((isLeft) => isLeft && reload())
  return page ? createPortal(isOutdated ? <UpdatedOffer onReload={askToReload} /> : <UpdatedNote {...note} />, page) : null
}

/** Closes the pages of sites whose strip tabs were closed. */
function useSitesClosed(): void {
  const store = useStore()
  const { dropGroup } = useWindowTabActions()
  const { recentlyClosed, tabs } = useAtomValue(appTabsAtom)
  const heldHere = useRef(new Set<string>())
  useEffect(() => {
    const open = siteGroupsOfTabs(tabs)
    for (const group of open) {
      heldHere.current.add(group)
      groupsMovedAway.delete(group)
    }
    const { leaving, putAway } = leavingSites({
      tabs: store.get(windowTabsAtom).tabs,
      open,
      heldHere: heldHere.current,
      elsewhere: () => siteGroupsInOtherWindows().union(groupsMovedAway),
      closed: recentlyClosed,
      putAway: store.get(putAwaySitesAtom),
    })
    store.set(putAwaySitesAtom, putAway)
    for (const group of leaving) dropGroup(group)
  }, [dropGroup, recentlyClosed, store, tabs])
}
