import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import { atom, useSetAtom } from 'jotai'
import { useLayoutEffect, useState } from 'react'
import { useTabId } from '../../hooks/active-tab.ts'
import type { ScreenLocation } from '../../routes/screens/window-screen.ts'
import { useGroupTab } from './tab-content/group-tab.ts'
import type { GuestHistory } from './tab-steps.ts'

export type TaskInView = NonNullable<ViewContext['task']>
type WalkedFolder = {
  hostPath: string
  /** As the person came to it, through links and names of places. */
  walked: string
}

/** What a screen tells of the tab that it is drawn in, for the row above it and for what goes with a message. */
type SurfaceFacts = {
  /** What is in view. */
  view: {
    screen: string
    folder?: { display: string }
    task?: TaskInView
    /** A chat's tasks, as its list has them. */
    tasks?: readonly TaskInView[]
    /** What a message is to say of it, where that is more than the tab's address tells. */
    told?: ViewContext
  }
  /** Where the window is to draw the tab's live page. */
  slot: { chrome: unknown; host: Element; isShown: boolean }
  /** Of the page that the screen shows a file as. */
  pageHistory: GuestHistory
  finder: { selected: readonly { kind?: 'file' | 'folder'; path: string }[] }
  walked: WalkedFolder
  /** Several items, picked beside a file. */
  picked: { count: number; folder?: WalkedFolder }
}
type SurfaceFact = keyof SurfaceFacts
export type TabSurface = Partial<SurfaceFacts>
type Surfaces = Readonly<Record<string, TabSurface>>

/** By the group tab for a screen that is drawn in one, else by the strip's. */
export const tabSurfaceAtom = atom<Surfaces>({})

const sameSurface = <Fact extends SurfaceFact>(fact: Fact, one: SurfaceFacts[Fact] | null, other: SurfaceFacts[Fact] | null) =>
  // An element is itself, whatever it looks like.
  fact === 'slot' ? isSameSlot(one as SurfaceFacts['slot'], other as SurfaceFacts['slot']) : deepEqual(one, other)

const isSameSlot = (one: SurfaceFacts['slot'] | null, other: SurfaceFacts['slot'] | null) =>
  one?.host === other?.host && one?.isShown === other?.isShown && deepEqual(one?.chrome, other?.chrome)

export const putSurface = <Fact extends SurfaceFact>(surfaces: Surfaces, key: string, fact: Fact, value: SurfaceFacts[Fact]): Surfaces => ({
  ...surfaces,
  [key]: { ...surfaces[key], [fact]: value },
})

/** Takes a fact back, unless another screen has said it anew since. */
export function dropSurface<Fact extends SurfaceFact>(surfaces: Surfaces, key: string, fact: Fact, said: TabSurface[Fact]): Surfaces {
  if (said === undefined || surfaces[key]?.[fact] !== said) return surfaces
  const { [fact]: _said, ...others } = surfaces[key]
  const { [key]: _tab, ...tabs } = surfaces
  return Object.keys(others).length ? { ...tabs, [key]: others as TabSurface } : tabs
}

/** The tab that the caller's screen is drawn in: the group's, else the strip's. */
export function useSurfaceTabId(): string | undefined {
  const strip = useTabId()
  return useGroupTab()?.id ?? strip
}

/**
 * Says a fact of the caller's tab while the caller is drawn. Null says nothing, and lets stand what a screen inside it says. One that
 * `stays` holds until it is said anew, also while another tab is up in its place.
 */
export function useTabSurface<Fact extends SurfaceFact>(fact: Fact, value: SurfaceFacts[Fact] | null, { stays = false } = {}): void {
  const key = useSurfaceTabId()
  const setSurfaces = useSetAtom(tabSurfaceAtom)
  const [said, setSaid] = useState(value)
  if (!sameSurface(fact, said, value)) setSaid(value)
  useLayoutEffect(() => {
    if (key === undefined) return undefined
    if (said === null) {
      if (stays) setSurfaces((surfaces) => dropSurface(surfaces, key, fact, surfaces[key]?.[fact]))
      return undefined
    }
    setSurfaces((surfaces) => putSurface(surfaces, key, fact, said))
    return stays ? undefined : () => setSurfaces((surfaces) => dropSurface(surfaces, key, fact, said))
  }, [fact, key, said, setSurfaces, stays])
}

/** What a message is to say of what a screen shows; nothing where the tab's address tells all of it. */
export function toldOf({ view }: TabSurface): ViewContext | undefined {
  if (view?.task) return { screen: 'task', task: view.task }
  return view?.tasks ? { screen: 'tasks', tasks: Array.from(view.tasks) } : view?.told
}

/** Where a tab stands as its row says it. */
export type TabLocation = (ScreenLocation | { kind: 'page'; url: string }) & {
  hostPath?: string
  /** The one item that is selected in the folder. */
  selected?: string
  /** How many items are picked. */
  picked?: number
}

/** The address says where a tab stands; what its screen tells of the folder makes that exact. */
export function surfaceLocation(location: ScreenLocation, { finder, picked, view, walked }: TabSurface): TabLocation {
  if (location.kind === 'file' && picked) {
    const { count, folder } = picked
    return { kind: 'folder', path: folder?.walked ?? '', picked: count, ...(folder && { hostPath: folder.hostPath }) }
  }
  if (location.kind !== 'folder' || !view?.folder) return location
  const only = finder?.selected.length === 1 ? finder.selected[0] : undefined
  return {
    ...location,
    ...(walked ? { hostPath: walked.hostPath, path: walked.walked } : { path: view.folder.display }),
    ...(only && { selected: only.path }),
  }
}
