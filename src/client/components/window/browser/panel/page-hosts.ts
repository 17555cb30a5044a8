import { atom, useSetAtom } from 'jotai'
import { useLayoutEffect } from 'react'
import type { BrowserTargetId } from '../../../../../shared/browser/targets.ts'

/** Where a surface wants the page drawn that a group of tabs has up. */
export type PageHost = {
  into: HTMLElement
  /** With the browser's own bar over it. */
  chrome: boolean
  isActive: boolean
  insideOverlay?: boolean
  /** 0 is the window's own panes; higher ones lie over them. */
  layer?: number
  /** Another value says that the place has moved. */
  place?: string | number
  /** Another page of the group than the one that is up. */
  tabId?: string
}

/** By group. A page without a host is out of sight, not closed. */
export const pageHostsAtom = atom<Readonly<Record<string, PageHost>>>({})

/** The groups whose page a surface wants drawn now. */
export const hostsOfGroup = new Map<string, PageHost>()

/** Over the small windows, which lie over the screens. */
export const FLOATING_LAYER = 31

/** Has the group's page drawn in the caller's element, for as long as there is one and nobody else has asked since. */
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

/** A size that a page can be laid out at to see it as others will. */
type EmulatedDevice = { id: string; label: string; width: number; height: number }
export const EMULATED_DEVICES: readonly EmulatedDevice[] = [
  { id: 'phone', label: 'Phone', width: 390, height: 844 },
  { id: 'tablet', label: 'Tablet', width: 820, height: 1180 },
  { id: 'laptop', label: 'Laptop', width: 1366, height: 768 },
  { id: 'desktop', label: 'Desktop', width: 1920, height: 1080 },
]
/** The device that a page was picked to be seen on; without one it has its place's size. */
export const emulatedDevicesAtom = atom<Readonly<Record<BrowserTargetId, EmulatedDevice>>>({})
