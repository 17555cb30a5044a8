import { atom, useSetAtom } from 'jotai'
import { useLayoutEffect } from 'react'
import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'

/** Where a surface wants the selected page of a group to be drawn. */
export type PageHost = {
  into: HTMLElement
  /** Shows the browser's own bar above the page. */
  chrome: boolean
  isActive: boolean
  insideOverlay?: boolean
  /** 0 is for the window's panes. Higher layers are above them. */
  layer?: number
  /** Change this when the place has moved. */
  place?: string | number
  /** A page of the group to draw instead of the selected one. */
  tabId?: string
}

/** By group. A page without a host is hidden, not closed. */
export const pageHostsAtom = atom<Readonly<Record<string, PageHost>>>({})

/** The groups whose page is currently requested by a surface. */
export const hostsOfGroup = new Map<string, PageHost>()

/** Above the small windows, which are above the screens. */
export const FLOATING_LAYER = 31

/** Draws the group's page over the given element, until another surface requests the same group. */
export function usePageHost(group: string, host: (Omit<PageHost, 'chrome' | 'isActive'> & Partial<PageHost>) | undefined): void {
  const setHosts = useSetAtom(pageHostsAtom)
  const { chrome = false, insideOverlay, into, isActive = false, layer, place, tabId } = host ?? {}
  useLayoutEffect(() => {
    if (!into) return undefined
    const entry: PageHost = {
      into,
      chrome,
      isActive,
      ...(insideOverlay !== undefined && { insideOverlay }),
      ...(layer !== undefined && { layer }),
      ...(place !== undefined && { place }),
      ...(tabId !== undefined && { tabId }),
    }
    hostsOfGroup.set(group, entry)
    setHosts(Object.fromEntries(hostsOfGroup))
    return () => {
      if (hostsOfGroup.get(group) !== entry) return
      hostsOfGroup.delete(group)
      setHosts(Object.fromEntries(hostsOfGroup))
    }
  }, [chrome, group, insideOverlay, into, isActive, layer, place, setHosts, tabId])
}

/** A size at which a page can be laid out, to see it as on another device. */
type EmulatedDevice = { id: string; label: string; width: number; height: number }
export const EMULATED_DEVICES: readonly EmulatedDevice[] = [
  { id: 'phone', label: 'Phone', width: 390, height: 844 },
  { id: 'tablet', label: 'Tablet', width: 820, height: 1180 },
  { id: 'laptop', label: 'Laptop', width: 1366, height: 768 },
  { id: 'desktop', label: 'Desktop', width: 1920, height: 1080 },
]
/** The device chosen for each page. Pages without an entry fill their place. */
export const emulatedDevicesAtom = atom<Readonly<Record<BrowserTargetId, EmulatedDevice>>>({})
