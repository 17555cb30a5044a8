import { useQuery } from '@tanstack/react-query'
import { useEffect, useMemo, useState } from 'react'
import type { HistoryPage } from '../../../../shared/browser/history.ts'
import { maySuggestFor, webSearchUrl } from '../../../../shared/browser/web-search.ts'
import { useCompletionPages, useRecentPages } from '../../../common/pages/use-browser-history.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { useComputerFolder } from '../../../common/files/folders/computer-folder.ts'
import { macosAsksFirst } from '../../../common/files/folders/macos-asks-first.ts'
import { resolveUrlOrSearch } from '../../../common/links/resolve-url-or-search.ts'
import type { TypedPath } from '../../../common/files/typed-path/typed-path.ts'
import { pathQuery } from '../../../common/files/typed-path/under-folder.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { useNamedApps } from '../../apps/apps-by-slug.ts'
import type { TabLocation } from '../../../common/tabs/tab-surface.ts'
import { hereOf } from './location-words.ts'
import type { TypedFolderContent, RowSources } from './rows.tsx'

/** How long after the last key press suggestions are requested. */
const SUGGEST_AFTER_MS = 150
/** How many recent pages are searched by words. */
const RECENT_PAGES = 1000
const NONE: readonly string[] = []

type Asked = Pick<RowSources, 'canComplete' | 'path' | 'typed'> & { isEditing: boolean; location: TabLocation }

/** Collects everything that the field can suggest for the typed text. It loads only while the person is typing. */
export function useRowSources({ canComplete, isEditing, location, path, typed }: Asked): RowSources {
  const isTyping = isEditing && typed.trim() !== ''
  const pages = useCompletionPages(isEditing)
  const recent = useRecentPages({ enabled: isTyping && !path, limit: RECENT_PAGES })
  const visited = useMemo(() => newestFirst(recent, pages), [pages, recent])
  const listed = useListed(isTyping ? typed : '', path?.path, location)
  const suggestions = useSuggestions(isTyping && !path ? typed.trim() : '')
  const apps = useNamedApps()
  return { apps, canComplete, pages, suggestions, typed, visited, ...(listed && { listed }), ...(path && { path }) }
}

function newestFirst(...lists: (readonly HistoryPage[])[]): HistoryPage[] {
  const byAddress = new Map(lists.flat().map((page) => [page.url, page]))
  return Array.from(byAddress.values()).toSorted((one, other) => other.visitedAt - one.visitedAt)
}

/** The content of the folder in a typed path, or for a bare name of the folder that the tab shows. */
function useListed(typed: string, path: TypedPath | undefined, location: TabLocation): TypedFolderContent | undefined {
  const home = api?.homeDir ?? ''
  const standsInFolder = location.kind === 'file' || location.kind === 'folder'
  const isAsked = path !== undefined || (typed !== '' && standsInFolder)
  const { folder, lead, prefix } = pathQuery(path?.written ?? typed, { here: hereOf(location, home), home })
  // Don't read a folder that macOS protects merely because its path is being typed: the system would ask for permission.
  const isRead = isAsked && (standsInFolder || !macosAsksFirst(folder))
  const { data } = useComputerFolder(isRead ? folder : undefined)
  return data?.kind === 'listing' ? { entries: data.entries, lead, prefix } : undefined
}

/** What other people search for. Earlier suggestions stay as long as they match the typed words, until new ones arrive. */
function useSuggestions(words: string): readonly string[] {
  const settled = useSettled(words)
  const isSearch = maySuggestFor(words) && resolveUrlOrSearch(words) === webSearchUrl(words)
  const { data = NONE, isPlaceholderData } = useQuery({
    ...rpcClient.browser.searchSuggestions.queryOptions({ input: { words: settled } }),
    enabled: isSearch && settled === words,
    placeholderData: (before) => before,
    retry: false,
    staleTime: Number.POSITIVE_INFINITY,
  })
  if (!isSearch) return NONE
  return settled === words && !isPlaceholderData ? data : data.filter((text) => begins(text, words))
}

const begins = (text: string, words: string) => text.toLowerCase().startsWith(words.toLowerCase())

function useSettled(words: string): string {
  const [settled, setSettled] = useState(words)
  useEffect(() => {
    const timer = setTimeout(() => setSettled(words), SUGGEST_AFTER_MS)
    return () => clearTimeout(timer)
  }, [words])
  return settled
}
