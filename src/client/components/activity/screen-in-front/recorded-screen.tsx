/*
 * Works out from the selected tab, its surface and the open settings what the person is looking
 * at, and hands that to the action log. The same action yields the place that is attached to
 * errors recorded through the toast services. The component draws nothing and is mounted for these
 * effects alone.
 */
import { useQuery } from '@tanstack/react-query'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { useAtomValue } from 'jotai'
import { useCallback, useEffect } from 'react'
import { chatOfHref, matchScreen } from '../../../../shared/screen-routes.ts'
import { settingsModalAtom, shownSettingsTabAtom } from '../../../atoms/settings-modal.ts'
import { setupUpAtom } from '../../../atoms/setup-up.ts'
import { chatListOptions } from '../../../lib/chat-list/chat-list-options.ts'
import { recordWindowAction } from '../../../lib/window-logger.ts'
import { provideToastServices } from '../../ui/toast/index.ts'
import { appTabsAtom } from '../../window/app-tabs/app-tabs-atom.ts'
import { useAppsBySlug } from '../../window/apps/apps-by-slug.ts'
import { tabSurfaceAtom, type TabSurface } from '../../window/tab-surface.ts'
import { placeOf, screenActionOf, type ShownView } from './screen-action-of.ts'
import { useRecordScreen } from './use-record-screen.ts'

/** Has the action log know which screens the person looks at in this window. */
export function RecordedScreen() {
  const { selectedId, tabs } = useAtomValue(appTabsAtom)
  const href = tabs.find(({ id }) => id === selectedId)?.pathname
  const surface = useAtomValue(tabSurfaceAtom)[selectedId ?? '']
  const apps = useAppsBySlug()
  // Looked up before the action is built, since a hook can't be called from inside the `chatTitle`
  // callback below.
  const chatTitle = useTitleOf(href === undefined ? undefined : chatOfHref(href))
  const isSettingsOpen = useAtomValue(settingsModalAtom) !== null
  const settingsTab = useAtomValue(shownSettingsTabAtom)
  const isSetupUp = useAtomValue(setupUpAtom)
  const action = screenActionOf({
    // Checks for an own key, so a slug such as `constructor` isn't taken for an app through the
    // object's prototype.
    appName: (slug) => (Object.hasOwn(apps, slug) ? apps[slug].name : undefined),
    chatTitle: () => chatTitle,
    folderPath: surface?.walked?.hostPath,
    href,
    settingsTab: isSettingsOpen ? settingsTab : undefined,
    view: viewOf(href, surface),
  })
  // While setup is up, neither a screen nor a place is passed on, whatever tab lies behind it.
  useRecordScreen(isSetupUp ? null : action)
  const where = isSetupUp ? undefined : placeOf(action)
  useEffect(
    () => provideToastServices({ recordWindowAction: (error) => recordWindowAction({ ...error, ...(where && { where }) }) }),
    [where],
  )
  return null
}

/** What the tab that is up says of itself, as the log takes it. */
function viewOf(href: string | undefined, surface: TabSurface | undefined): ShownView | undefined {
  // The checks go from the most specific down: a file in the address wins over anything the
  // surface says, then a folder, a task and the apps screen. Anything else gives undefined.
  const shown = matchScreen(href ?? '')
  if (shown.kind === 'computer' && shown.file) return { kind: 'file' }
  const { finder, view } = surface ?? {}
  if (view?.folder) return { kind: 'folder', display: view.folder.display, selected: (finder?.selected ?? []).map(({ path }) => path) }
  if (view?.task) return { kind: 'screen', screen: 'task', task: view.task }
  if (view?.screen !== 'apps') return undefined
  return { kind: 'screen', screen: 'apps', ...(view.told && 'app' in view.told && view.told.app && { app: view.told.app }) }
}

function useTitleOf(chat: string | undefined): string | undefined {
  // Memoized so that the query doesn't run the search again on each render. Without a chat no row
  // matches, and an empty title counts as none.
  const select = useCallback((rows: readonly ChatListRow[]) => rows.find(({ id }) => id === chat)?.title, [chat])
  return useQuery({ ...chatListOptions, select }).data || undefined
}
