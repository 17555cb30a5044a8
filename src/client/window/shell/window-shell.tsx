import { RouterProvider } from '@tanstack/react-router'
import { useAtomValue, useSetAtom, useStore } from 'jotai'
import { useEffect, useMemo } from 'react'
import type { AppTab } from '../../../shared/kept-tabs.ts'
import { folderHref, matchScreen } from '../../../shared/screen-routes.ts'
import { WindowGestures } from '../../common/files/open/use-gestures-for.ts'
import { ChromeInsetProvider } from '../../kit/hooks/use-chrome-collision-padding.ts'
import type { AppRouter } from '../../common/tabs/routers/create-router.ts'
import { DrawnByWindowProvider, type DrawnByWindow } from '../../common/tabs/drawn-by-window.ts'
import { windowScreenAt } from '../../common/screen-names/window-screens.tsx'
import { AfterFirstDraw } from '../../kit/ui/after-first-draw.tsx'
import { toggleCommandMenu } from '../../features/command-menu/command-menu-open.ts'
import { late, useLateParts } from '../../kit/ui/late.tsx'
import { OstrelModals } from '../modals/index.tsx'
import { AppRail } from '../rail/app-rail.tsx'
import { useFirstStripKept } from '../../common/tabs/app-tabs/app-tabs-atom.ts'
import { useFilesStartHref } from '../../common/tabs/app-tabs/files-start.ts'
import { lastChatAtom } from '../../common/tabs/app-tabs/last-chat.ts'
import { getTabRouters } from '../../common/tabs/app-tabs/strip-routers.ts'
import { useAppTabs } from '../../common/tabs/app-tabs/use-app-tabs.ts'
import { showTabHere } from '../../common/tabs/app-tabs/walk-tab.ts'
import { railNewsAtom } from '../../features/apps/apps-rail-mark.ts'
import { useInbox } from '../../features/chat/inbox.ts'
import { ColumnToggle, leftColumnsAtom, type LeftColumn } from '../../common/tabs/left-column.tsx'
import { InboxColumn } from '../chat-columns/inbox-column.tsx'
import { chatFiltersAtom, filtersOnReturn } from '../../features/chat/list/filters.ts'
import { chatSearchAskedAtom } from '../../features/chat/list/search/search-asked.ts'
import { CHROME_INSET } from '../../common/base/chrome-inset.ts'
import { useWindowCommands } from '../commands/use-window-commands.ts'
import { ComposeWindows } from '../compose-windows/late-compose.ts'
import { WindowContext } from '../../common/tabs/context.ts'
import { useKeyboardHome } from '../../kit/keyboard-focus/use-keyboard-home.ts'
import { useOpeners, useWindowContextValue } from '../openers/use-openers.ts'
import { useWindowRequests } from '../openers/use-window-requests.ts'
import { RailUser } from '../rail/rail-user.tsx'
import { PaneStart } from '../tab-content/pane-start.tsx'
import { TabContent } from '../tab-content/tab-content.tsx'
import { TabScreens } from '../tab-routers/tab-screens.tsx'
import { useWindowGroupRouters } from '../tab-routers/use-group-tab-routers.ts'
import { letGoOfProject } from '../../features/chat/projects/open-project.ts'
import { useRefreshProjectsOnChange } from '../../features/chat/projects/state/projects-query.ts'
import { RailProjects } from '../../features/chat/projects/late-projects.ts'
import { useRefetchOnWindowSwitch } from '../tab-routers/use-refetch-on-window-switch.ts'
import { AppTabStrip } from '../tab-strip/app-tab-strip.tsx'
import { useWindowDropFallback } from '../frame/use-window-drop-fallback.ts'
import { WindowBar } from '../frame/window-bar.tsx'
import { WindowCorner } from '../frame/window-corner.tsx'
import { WindowFrame } from '../frame/window-frame.tsx'
import { useCommandStream, useWindowCommand } from '../../common/base/rpc/command-stream.ts'
import { useDrawnAlert } from './drawn-alert.tsx'
import { useDrawnMenu } from './drawn-menu.tsx'
import { usePageContextMenu } from './page-context-menu.ts'
import { ShellContext, type Shell } from '../../common/tabs/shell-context.ts'
import { draftGroupOf } from '../../../shared/tab-groups.ts'
import { applyDraftOpsAtom, areDraftsHereAtom, draftsAtom } from '../../common/base/drafts.ts'
import { captureException } from '../../common/base/capture.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { mayDrop } from '../../features/chat/drafts/holds-something.ts'
import { openDrafts } from '../../features/chat/drafts/open-drafts.ts'
import { useWindowTabActions } from '../../common/tabs/window-tabs/use-window-tabs.ts'

const CommandMenu = late(async () => (await import('../../features/command-menu/command-menu.tsx')).CommandMenu)
const RailFeedback = late(async () => (await import('../rail/rail-feedback.tsx')).RailFeedback)
const WindowLook = late(async () => (await import('../../features/files/quick-look/window-look.tsx')).WindowLook)
const WindowPages = late(async () => (await import('../../features/browser/window-pages.tsx')).WindowPages)
const RecordedScreen = late(async () => (await import('../../features/activity/screen-in-front/recorded-screen.tsx')).RecordedScreen)
const SignInLanding = late(async () => (await import('../../features/apps/sign-in/sign-in-landing.tsx')).SignInLanding)
/** Until Files has loaded, so that the button isn't off for a moment. */
const COLUMN_TO_COME: LeftColumn = { isOpen: false, name: 'sidebar', onToggle() {} }
const DRAWN: DrawnByWindow = { Tab: TabContent, NewTab: PaneStart }

/** The window's frame around the selected tab, and the services for its screens. */
export function WindowShell({ router, tab }: { router: AppRouter; tab: AppTab }) {
  const menu = useDrawnMenu()
  const alert = useDrawnAlert()
  const openers = useOpeners()
  const window = useWindowContextValue(openers)
  const { goToPlace, model } = useAppTabs()
  const { selectedId, tabs } = model
  const filesStart = useFilesStartHref()
  const current = windowScreenAt(tab.pathname).of.place
  const isNewTab = matchScreen(tab.pathname).kind === 'newTab'
  const inbox = useInbox()
  const store = useStore()
  const noteShown = useSetAtom(lastChatAtom)
  useEffect(() => noteShown(tab.pathname), [noteShown, tab.pathname])
  const shell = useMemo(
    (): Shell => ({
      goToPlace(place, { newTab = false } = {}) {
        const isHere = place === current && !newTab
        const comesBack = isHere && place === 'chat' && !inbox.isOpen
        if (place === 'chat' && (comesBack || !inbox.isNarrow)) inbox.setOpen(true)
        // Clicking the current place leads to its start, unless the click has just brought back the inbox beside a chat.
        if (place === 'chat' && isHere && !comesBack) letGoOfProject(store)
        else if (place === 'chat' && !newTab) store.set(chatFiltersAtom, filtersOnReturn)
        if (!comesBack || isNewTab) goToPlace(place, { behind: newTab, filesStart, newTab, root: isHere })
      },
    }),
    [current, filesStart, goToPlace, inbox, isNewTab, store],
  )
  const columns = useAtomValue(leftColumnsAtom)
  const column: LeftColumn | undefined =
    current === 'chat'
      ? { isOpen: inbox.isOpen, name: 'inbox', onToggle: () => inbox.setOpen(!inbox.isOpen) }
      : (columns[tab.id] ?? (current === 'files' ? COLUMN_TO_COME : undefined))
  const askForChatSearch = useSetAtom(chatSearchAskedAtom)
  const search = () => {
    if (current !== 'chat') return toggleCommandMenu()
    inbox.setOpen(true)
    askForChatSearch(true)
  }
  useFirstStripKept()
  useWindowGroupRouters()
  useLateParts()
  useLaunchSweep()
  useCommandStream()
  useWindowCommand('showMenu', menu.show)
  useWindowCommand('showAlert', alert.show)
  useWindowCommand('showTab', ({ href }) => showTabHere(href))
  useWindowRequests(openers)
  useRefetchOnWindowSwitch()
  useRefreshProjectsOnChange()
  useWindowCommands({
    back: () => router.history.back(),
    forward: () => router.history.forward(),
    search,
    toggleColumn: () => column?.onToggle(),
    openScreen: openers.openScreen,
  })
  useKeyboardHome(`${tab.id} ${tab.pathname}`)
  usePageContextMenu(menu.show, window)
  useWindowDropFallback(({ hostPath, isFolder }) =>
    isFolder ? openers.openScreen(folderHref(hostPath)) : void openers.openPath(hostPath, { newTab: true }),
  )

  return (
    <WindowContext value={window}>
      <ShellContext value={shell}>
        <WindowGestures>
          <ChromeInsetProvider value={CHROME_INSET}>
            <WindowFrame
              bar={
                <WindowBar
                  leading={<ColumnToggle column={column} isInBar />}
                  tabs={
                    <AfterFirstDraw>
                      <AppTabStrip />
                    </AfterFirstDraw>
                  }
                  trailing={<WindowCorner />}
                />
              }
              column={<InboxColumn isShown={current === 'chat'} />}
              content={
                <TabScreens routers={getTabRouters()} selectedId={selectedId} tabs={tabs}>
                  {(tabRouter) => (
                    <DrawnByWindowProvider value={DRAWN}>
                      <RouterProvider router={tabRouter} />
                    </DrawnByWindowProvider>
                  )}
                </TabScreens>
              }
              rail={
                <AppRail
                  current={current}
                  foot={
                    <>
                      <RailFeedback />
                      <RailUser />
                    </>
                  }
                  news={useAtomValue(railNewsAtom)}
                  onPlace={shell.goToPlace}
                >
                  <RailProjects />
                </AppRail>
              }
            />
            <ComposeWindows />
            <WindowLook />
            <WindowPages openers={openers} />
            <SignInLanding />
            <RecordedScreen />
            <OstrelModals />
            <CommandMenu />
            {menu.drawn}
            {alert.drawn}
          </ChromeInsetProvider>
        </WindowGestures>
      </ShellContext>
    </WindowContext>
  )
}

/** In the first window of a launch, deletes this computer's drafts that nothing refers to, with their tabs. */
function useLaunchSweep(): void {
  const store = useStore()
  const { dropGroup } = useWindowTabActions()
  const areAllHere = useAtomValue(areDraftsHereAtom)
  useEffect(() => {
    async function sweep() {
      if (!(await rpcClient.window.takeLaunchSweep.call())) return
      const open = openDrafts(store)
      const left = store.get(draftsAtom).filter((draft) => draft.chatId === undefined && !open.has(draft.id) && mayDrop(store, draft))
      for (const { id } of left) dropGroup(draftGroupOf(id))
      await store.set(
        applyDraftOpsAtom,
        left.map(({ id }) => ({ type: 'remove', id })),
      )
    }
    if (areAllHere) sweep().catch(captureException)
  }, [areAllHere, dropGroup, store])
}
