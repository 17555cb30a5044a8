import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import { atom, useSetAtom } from 'jotai'
import { useLayoutEffect, useState } from 'react'
import { useTabId } from '../../kit/hooks/active-tab.ts'
import type { ScreenLocation } from '../screen-names/window-screen.ts'
import { useGroupTab } from './group-tab.ts'
import type { GuestHistory } from './tab-steps.ts'

export type TaskInView = NonNullable<ViewContext['task']>
type WalkedFolder = {
  hostPath: string
  /** The path by which the person got there, including links and named places. */
  walked: string
}

/** What a screen reports about its tab. The row above the tab uses it, and so do messages that include what is on screen. */
type SurfaceFacts = {
  view: {
    screen: string
    folder?: { display: string }
    task?: TaskInView
    tasks?: readonly TaskInView[]
    /** What a message should say about the screen, if that is more than the address tells. */
    told?: ViewContext
  }
  /** Where the window should draw the tab's live page. */
  slot: { chrome: unknown; host: Element; isShown: boolean }
  /** The history of the page as which the screen shows a file. */
  pageHistory: GuestHistory
  finder: { selected: readonly { kind?: 'file' | 'folder'; path: string }[] }
  walked: WalkedFolder
  /** Several items selected beside an open file. */
  picked: { count: number; folder?: WalkedFolder }
}
type SurfaceFact = keyof SurfaceFacts
export type TabSurface = Partial<SurfaceFacts>
type Surfaces = Readonly<Record<string, TabSurface>>

/** By tab id: that of the group tab if the screen is in one, otherwise that of the strip tab. */
export const tabSurfaceAtom = atom<Surfaces>({})

const sameSurface = <Fact extends SurfaceFact>(fact: Fact, one: SurfaceFacts[Fact] | null, other: SurfaceFacts[Fact] | null) =>
  // Compare elements by identity.
  fact === 'slot' ? isSameSlot(one as SurfaceFacts['slot'], other as SurfaceFacts['slot']) : deepEqual(one, other)

const isSameSlot = (one: SurfaceFacts['slot'] | null, other: SurfaceFacts['slot'] | null) =>
  one?.host === other?.host && one?.isShown === other?.isShown && deepEqual(one?.chrome, other?.chrome)

export const putSurface = <Fact extends SurfaceFact>(surfaces: Surfaces, key: string, fact: Fact, value: SurfaceFacts[Fact]): Surfaces => ({
  ...surfaces,
  [key]: { ...surfaces[key], [fact]: value },
})

/** Removes a fact, unless another screen has replaced it since. */
export function dropSurface<Fact extends SurfaceFact>(surfaces: Surfaces, key: string, fact: Fact, said: TabSurface[Fact]): Surfaces {
  if (said === undefined || surfaces[key]?.[fact] !== said) return surfaces
  const { [fact]: _said, ...others } = surfaces[key]
  const { [key]: _tab, ...tabs } = surfaces
  return Object.keys(others).length ? { ...tabs, [key]: others as TabSurface } : tabs
}

/** The id of the tab that contains the caller's screen: the group tab, or else the strip tab. */
export function useSurfaceTabId(): string | undefined {
  const strip = useTabId()
  return useGroupTab()?.id ?? strip
}

/**
 * Reports a fact about the caller's tab while the caller is mounted. With null, it reports nothing, and leaves what a nested screen
 * reports. With `stays`, the fact remains until it is replaced, even while another tab is selected.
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

/** What a message should say about a screen. Undefined if the tab's address says everything. */
export function viewContextOf({ view }: TabSurface): ViewContext | undefined {
  if (view?.task) return { screen: 'task', task: view.task }
  return view?.tasks ? { screen: 'tasks', tasks: Array.from(view.tasks) } : view?.told
}

/** What the row above a tab says about its place. */
export type TabLocation = (ScreenLocation | { kind: 'page'; url: string }) & {
  hostPath?: string
  /** The name of the only selected item in the folder. */
  selected?: string
  /** The number of selected items. */
  picked?: number
}

/** Completes a tab's place from its address with what its screen reports about the folder. */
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
