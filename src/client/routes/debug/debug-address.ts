import { createContext, useContext } from 'react'

/** What an address says besides the page. */
export type DebugSearch = {
  /** The state to bring forward. */
  state?: string
  /** Draws that state by itself over the page. */
  alone?: boolean
  tab?: string
  /** What is played back: a chat of the workspace, or a written one. */
  chat?: string
  scenario?: string
}

export type DebugAddress = {
  pathname: string
  search: DebugSearch
  /** Names the step in the tab's history. */
  step?: string
  /** Goes to a page with this search and nothing of the one before. */
  go: (to: string, search?: DebugSearch) => void
}

/** Where the tab stands. Pieces that are drawn outside the pages, as tests do, stand nowhere. */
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
