import { createContext, useContext } from 'react'

/** The parameters in a page's address. */
export type DebugSearch = {
  /** The state to scroll to. */
  state?: string
  /** Whether to show only that state, covering the page. */
  alone?: boolean
  tab?: string
  /** What to play: a chat in the workspace, or a scripted one. */
  chat?: string
  scenario?: string
}

export type DebugAddress = {
  pathname: string
  search: DebugSearch
  /** The id of the step in the tab's history. */
  step?: string
  /** Opens a page with only these parameters. */
  go: (to: string, search?: DebugSearch) => void
}

/** The tab's current address. Components drawn outside the pages, as in tests, have none. */
export const DebugAddressContext = createContext<DebugAddress>({ pathname: '/debug', search: {}, go() {} })

export const useDebugAddress = (): DebugAddress => useContext(DebugAddressContext)
export const useDebugSearch = (): DebugSearch => useContext(DebugAddressContext).search

const NAMES = ['state', 'tab', 'chat', 'scenario'] as const

export function readDebugSearch(search: string): DebugSearch {
  const given = new URLSearchParams(search)
  const named = NAMES.flatMap((name) => {
    const value = given.get(name)
    return value ? [[name, value]] : []
  })
  return { ...(Object.fromEntries(named) as DebugSearch), ...(given.has('alone') && { alone: true }) }
}

export function debugHref(to: string, { alone, ...named }: DebugSearch = {}): string {
  const given = Object.entries(named).filter(([, value]) => value)
  const search = new URLSearchParams([...given, ...(alone ? [['alone', '1']] : [])]).toString()
  return search ? `${to}?${search}` : to
}
