import { keepPreviousData, useQuery } from '@tanstack/react-query'
import type { HistoryPage, StartPages } from '../../shared/browser/history.ts'
import { liveOptions, rpcClient } from '../rpc/client.ts'
import { useIsActiveTab } from './active-tab.ts'

const NO_PAGES: readonly HistoryPage[] = []
const NO_START_PAGES: StartPages = { frequent: [], recent: [] }

/** The pages that the person visited, the last one first, while the caller's tab is up. */
export function useRecentPages({ enabled = true, limit }: { enabled?: boolean; limit?: number } = {}): readonly HistoryPage[] {
  const isUp = useIsActiveTab()
  const { data = NO_PAGES } = useQuery({
    ...liveOptions(rpcClient.history.live.recent)({ input: limit === undefined ? {} : { limit } }),
    enabled: enabled && isUp,
    placeholderData: keepPreviousData,
  })
  return data
}

/** What the browser's start page offers beside the bookmarks, whose addresses it is given. */
export function useBrowserStartPages(excludedUrls: readonly string[]): StartPages {
  const { data = NO_START_PAGES } = useQuery({
    ...liveOptions(rpcClient.history.live.startPages)({ input: { excludedUrls: [...excludedUrls] } }),
    enabled: useIsActiveTab(),
  })
  return data
}

/** The pages that the address field offers while the person types. */
export function useCompletionPages(enabled: boolean): readonly HistoryPage[] {
  const { data = NO_PAGES } = useQuery({
    ...liveOptions(rpcClient.history.live.completions)({ input: {} }),
    enabled,
    placeholderData: keepPreviousData,
  })
  return data
}

/** To be called before a page opens that the person typed the address of, or keeps as a bookmark. */
export const noteTypedPage = (url: string): void => ignoringFailure(rpcClient.history.noteTypedPage.call({ url }))
export const removeFromHistory = (url: string): void => ignoringFailure(rpcClient.history.remove.call({ url }))

/** A history that can't be written keeps nobody from a page. The main process logs why. */
const ignoringFailure = (asked: Promise<unknown>) => void asked.catch(() => {})
