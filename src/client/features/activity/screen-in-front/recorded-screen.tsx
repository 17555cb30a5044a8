import { useQuery } from '@tanstack/react-query'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { useAtomValue } from 'jotai'
import { useCallback, useEffect, useState } from 'react'
import { chatOfHref, matchScreen } from '../../../../shared/screen-routes.ts'
import { settingsModalAtom, shownSettingsTabAtom } from '../../../common/modals/settings-modal.ts'
import { setupUpAtom } from '../../../common/base/setup-up.ts'
import { chatListOptions } from '../../../common/chats/chat-list-options.ts'
import { recordWindowAction } from '../../../common/base/window-logger.ts'
import { provideToastServices } from '../../../kit/ui/toast/index.ts'
import { appTabsAtom } from '../../../common/tabs/app-tabs/app-tabs-atom.ts'
import { useAppsBySlug } from '../../apps/apps-by-slug.ts'
import { tabSurfaceAtom, type TabSurface } from '../../../common/tabs/tab-surface.ts'
import { placeOfError, type ScreenAction, screenActionOf, type ShownView } from './screen-action-of.ts'
import { whenWindowSeen } from '../../../common/base/window-seen.ts'
import { createScreenSettler } from './screen-settler.ts'

/** Records in the action log which screens the person looks at in this window. */
export function RecordedScreen() {
  const { selectedId, tabs } = useAtomValue(appTabsAtom)
  const href = tabs.find(({ id }) => id === selectedId)?.pathname
  const surface = useAtomValue(tabSurfaceAtom)[selectedId ?? '']
  const apps = useAppsBySlug()
  const chatTitle = useTitleOf(href === undefined ? undefined : chatOfHref(href))
  const isSettingsOpen = useAtomValue(settingsModalAtom) !== null
  const settingsTab = useAtomValue(shownSettingsTabAtom)
  const isSetupUp = useAtomValue(setupUpAtom)
  const action = screenActionOf({
    appName: (slug) => (Object.hasOwn(apps, slug) ? apps[slug].name : undefined),
    chatTitle: () => chatTitle,
    folderPath: surface?.walked?.hostPath,
    href,
    settingsTab: isSettingsOpen ? settingsTab : undefined,
    view: viewOf(href, surface),
  })
  useRecordScreen(isSetupUp ? null : action)
  const where = isSetupUp ? undefined : placeOfError(action)
  useEffect(
    () => provideToastServices({ recordWindowAction: (error) => recordWindowAction({ ...error, ...(where && { where }) }) }),
    [where],
  )
  return null
}

/** Turns what the active tab reports about itself into what the log needs. */
function viewOf(href: string | undefined, surface: TabSurface | undefined): ShownView | undefined {
  const shown = matchScreen(href ?? '')
  if (shown.kind === 'computer' && shown.file) return { kind: 'file' }
  const { finder, view } = surface ?? {}
  if (view?.folder) return { kind: 'folder', display: view.folder.display, selected: (finder?.selected ?? []).map(({ path }) => path) }
  if (view?.task) return { kind: 'screen', screen: 'task', task: view.task }
  if (view?.screen !== 'apps') return undefined
  return { kind: 'screen', screen: 'apps', ...(view.told && 'app' in view.told && view.told.app && { app: view.told.app }) }
}

function useTitleOf(chat: string | undefined): string | undefined {
  const select = useCallback((rows: readonly ChatListRow[]) => rows.find(({ id }) => id === chat)?.title, [chat])
  return useQuery({ ...chatListOptions, select }).data || undefined
}

/** Screens that the person only passes through are left sooner than this. */
const SETTLE_MS = 3000

/** Logs the screen in front once it has stayed there. Does nothing while nobody looks at the window. */
function useRecordScreen(action: ScreenAction | null): void {
  const [recorder] = useState(createScreenRecorder)
  const key = JSON.stringify(action)
  useEffect(() => recorder.see(JSON.parse(key) as ScreenAction | null), [key, recorder])
  useEffect(() => recorder.stop, [recorder])
}

function createScreenRecorder() {
  let stopWaiting = () => {}
  const { see, stop } = createScreenSettler<ScreenAction>({
    delayMs: SETTLE_MS,
    // A new chat gets its name while the person looks at it.
    identityOf: (action) => (action.kind === 'chat' ? action.id : action),
    onSettled(settled) {
      stopWaiting = whenWindowSeen(() => recordWindowAction(settled))
    },
  })
  return {
    stop,
    /** Returns a function that withdraws a screen that hasn't been logged yet, for when it goes away. */
    see(action: ScreenAction | null) {
      stopWaiting = whenWindowSeen(() => see(action))
      return () => stopWaiting()
    },
  }
}
