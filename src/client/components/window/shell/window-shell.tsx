import { RouterProvider } from '@tanstack/react-router'
import { useAtom, useSetAtom } from 'jotai'
import { useMemo } from 'react'
import type { AppTab } from '../../../../shared/kept-tabs.ts'
import { SCREEN_ROUTES } from '../../../../shared/screen-routes.ts'
import { appZoomAfter } from '../../../../shared/zoom.ts'
import { zoomAtom } from '../../../atoms/window-layout.ts'
import { ActiveTabProvider } from '../../../hooks/active-tab.ts'
import { ChromeInsetProvider } from '../../../hooks/use-chrome-collision-padding.ts'
import { api } from '../../../lib/bridge-api.ts'
import type { AppRouter } from '../../../router/create-router.ts'
import { OpenGesturesContext } from '../../links/open-gestures.ts'
import { OstrelModals } from '../../ostrel-modals/index.tsx'
import { AppRail, PLACES } from '../app-rail.tsx'
import { CHROME_INSET } from '../chrome-inset.ts'
import { WindowContext } from '../context.ts'
import { placeHrefOf } from '../tab-model/places.ts'
import { selectTab, showTabHere } from '../tab-model/strip-model.ts'
import { WindowBar } from '../window-bar.tsx'
import { WindowFrame } from '../window-frame.tsx'
import { useChord, useCommandStream, useWindowCommand } from './command-stream.ts'
import { useDrawnAlert } from './drawn-alert.tsx'
import { useDrawnMenu } from './drawn-menu.tsx'
import { useOpenThings } from './open-things.ts'
import { usePageContextMenu } from './page-context-menu.ts'
import { placeOfHref } from './place-of-href.ts'
import { ShellContext, type Shell } from './shell-context.ts'
import { appTabsAtom } from './tab-up.ts'

/** The window around the tab that is up, and what it does for every screen. */
export function WindowShell({ router, tab }: { router: AppRouter; tab: AppTab }) {
  const menu = useDrawnMenu()
  const alert = useDrawnAlert()
  const { gesturesFor, window } = useOpenThings(router)
  const shell = useMemo(
    (): Shell => ({ goToPlace: (place) => window.openScreen(placeHrefOf(place, { filesStart: SCREEN_ROUTES.computer })) }),
    [window],
  )
  useCommandStream()
  useWindowCommand('showMenu', menu.show)
  useWindowCommand('showAlert', alert.show)
  useShownTab(router)
  useZoomChords()
  useChord('back', () => router.history.back())
  useChord('forward', () => router.history.forward())
  usePageContextMenu(menu.show, window)

  const place = placeOfHref(tab.pathname)
  return (
    <WindowContext value={window}>
      <ShellContext value={shell}>
        <OpenGesturesContext value={gesturesFor}>
          <ChromeInsetProvider value={CHROME_INSET}>
            <WindowFrame
              bar={<WindowBar tabs={<TabName place={place} />} />}
              content={
                <ActiveTabProvider value={{ id: tab.id, isActive: true }}>
                  <RouterProvider key={tab.id} router={router} />
                </ActiveTabProvider>
              }
              rail={<AppRail current={place} onPlace={shell.goToPlace} />}
            />
            <OstrelModals />
            {menu.drawn}
            {alert.drawn}
          </ChromeInsetProvider>
        </OpenGesturesContext>
      </ShellContext>
    </WindowContext>
  )
}

/** Brings up the tab that already shows what the main process names, and tells whether there is one. */
function useShownTab(router: AppRouter) {
  const [tabs, setTabs] = useAtom(appTabsAtom)
  useWindowCommand('showTab', ({ href }) => {
    const found = showTabHere(tabs, href, api?.homeDir)
    if (!found) return false
    if (found.tab.id !== tabs.selectedId) setTabs(selectTab(tabs, found.tab.id))
    else if (found.walks) void router.navigate({ href })
    return true
  })
}

/** Chords that could mean a page in the window mean the window itself while it shows none. */
function useZoomChords() {
  const setZoom = useSetAtom(zoomAtom)
  useChord('zoomIn', () => setZoom((zoom) => appZoomAfter('zoomIn', zoom)))
  useChord('zoomOut', () => setZoom((zoom) => appZoomAfter('zoomOut', zoom)))
  useChord('actualSize', () => setZoom((zoom) => appZoomAfter('zoomReset', zoom)))
}

/** Where the window stands, in the strip's place. */
function TabName({ place }: { place: ReturnType<typeof placeOfHref> }) {
  const { icon: Icon, label } = PLACES.find(({ id }) => id === place) ?? PLACES[0]
  return (
    <div className="flex h-7 w-fit max-w-[190px] items-center gap-[7px] rounded-sm bg-background px-2.5 text-foreground shadow-xs-soft">
      <Icon size={14} />
      <span className="truncate">{label}</span>
    </div>
  )
}
