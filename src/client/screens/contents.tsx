/*
 * Maps the names of screens to the components that draw them. Most entries wrap a dynamic import,
 * which keeps a screen's code out of this module; `newTab` and `debug` are plain functions,
 * because a hook decides what they draw. The map is partial, so whoever looks up a name has to
 * expect nothing for it.
 */
import type { ReactNode } from 'react'
import type { ScreenName } from '../../shared/screens/screens.ts'
import { useDeveloperMode } from '../common/base/use-developer-mode.ts'
import { useDrawnByWindow } from '../common/tabs/drawn-by-window.ts'
import { late, whenDrawn } from '../kit/ui/late.tsx'

/**
 * Made once, outside the component that uses it. Made during a render, it would be a new component
 * type each time, and React would unmount the pages and lose their state.
 */
const DebugRoute = whenDrawn(async () => (await import('./debug/debug-route.tsx')).DebugRoute)

/**
 * What a tab renders for each kind of screen, below the row with its address. Each loads when it is first needed. For chats and sites, the
 * tab renders the content itself.
 */
export const CONTENTS: { readonly [Name in ScreenName]?: (props: object) => ReactNode } = {
  // The component comes from context instead of an import. Without a value there, the screen stays
  // empty.
  newTab: function NewTabBesideChat() {
    const drawn = useDrawnByWindow()
    return drawn && <drawn.NewTab />
  },
  browser: late(async () => (await import('../features/browser/start-page/web-route.tsx')).WebRoute),
  computer: late(async () => (await import('../features/files/screen/computer-route.tsx')).ComputerRoute),
  apps: late(async () => (await import('../features/apps/home/apps-route.tsx')).AppsRoute),
  app: late(async () => (await import('../features/apps/page/app-route.tsx')).AppRoute),
  task: late(async () => (await import('./routes/task-route.tsx')).TaskRoute),
  tasks: late(async () => (await import('./routes/tasks-route.tsx')).TasksRoute),
  activity: late(async () => (await import('./routes/activity-route.tsx')).ActivityRoute),
  releaseNotes: late(async () => (await import('./routes/release-notes-route.tsx')).ReleaseNotesRoute),
  extensions: late(async () => (await import('./routes/extensions-route.tsx')).ExtensionsRoute),
  // The hook runs on each render, before the choice is made, so the order of hooks stays the same
  // in both modes.
  debug: function Debug() {
    return useDeveloperMode() ? <DebugRoute /> : <p className="p-6 text-muted-foreground">These pages are only in developer mode.</p>
  },
}
