import { keepPreviousData, useQuery } from '@tanstack/react-query'
import type { HistoryPage, StartPages } from '../../../shared/browser/history.ts'
import { liveOptions, rpcClient } from '../base/rpc/client.ts'
import { useIsActiveTab } from '../../kit/hooks/active-tab.ts'

const NO_PAGES: readonly HistoryPage[] = []
const NO_START_PAGES: StartPages = { frequent: [], recent: [] }

/** The pages that the person visited, the most recent first. Kept current while the caller's tab is active. */
export function useRecentPages({ enabled = true, limit }: { enabled?: boolean; limit?: number } = {}): readonly HistoryPage[] {
  const isUp = useIsActiveTab()
  const { data = NO_PAGES } = useQuery({
    ...liveOptions(rpcClient.history.live.recent)({ input: limit === undefined ? {} : { limit } }),
    enabled: enabled && isUp,
    placeholderData: keepPreviousData,
  })
  return data
}

/**
 * What the browser's start page offers besides the bookmarks, or why it can't. Pass the bookmarks' addresses, so that they don't appear
 * twice.
 */
export function useBrowserStartPages(excludedUrls: readonly string[]): StartPages & { failure: Error | null } {
  const { data = NO_START_PAGES, error } = useQuery({
    ...liveOptions(rpcClient.history.live.startPages)({ input: { excludedUrls: [...excludedUrls] } }),
    enabled: useIsActiveTab(),
  })
  return { ...data, failure: error }
}

/** The pages that the address field suggests while the person types. */
export function useCompletionPages(enabled: boolean): readonly HistoryPage[] {
  const { data = NO_PAGES } = useQuery({
    ...liveOptions(rpcClient.history.live.completions)({ input: {} }),
    enabled,
    placeholderData: keepPreviousData,
  })
  return data
}

/** Call this before opening a page whose address the person typed, or that is one of their bookmarks. */
export const noteTypedPage = (url: string, options: { isSchemeGuessed?: boolean } = {}): void =>
  ignoringFailure(rpcClient.history.noteTypedPage.call({ url, ...options }))
export const removeFromHistory = (url: string): void => ignoringFailure(rpcClient.history.remove.call({ url }))

/** An error while writing the history must not keep anybody from a page. The main process logs it. */
const ignoringFailure = (asked: Promise<unknown>) => void asked.catch(() => {})
