import { Search } from 'lucide-react'
import type { ReactNode } from 'react'
import type { HistoryPage } from '../../../../shared/browser/history.ts'
import { webSearchUrl } from '../../../../shared/browser/web-search.ts'
import type { ComputerEntry } from '../../../../shared/computer-folder-patch.ts'
import { displayHostPath } from '../../../../shared/host-path.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { resolveUrlOrSearch, webSearchLabel } from '../../../common/links/resolve-url-or-search.ts'
import type { LocatedTypedPath } from '../../../common/files/typed-path/locate-typed-path.ts'
import { addressCompletion, bareAddress, matchEntries, matchNames, matchPages } from '../../../common/files/typed-path/matches.ts'
import { typedFileName } from '../../../common/files/typed-path/paths-in-text.ts'
import type { TypedPath } from '../../../common/files/typed-path/typed-path.ts'
import { FileTypeIcon } from '../../../common/file-visuals/file-type-icon.tsx'
import { SystemFolderIcon } from '../../../kit/icons/folder-glyph.tsx'
import { AppIcon } from '../../apps/app-icon.tsx'
import type { NamedApp } from '../../apps/apps-by-slug.ts'
import { shownAddress } from '../../../common/links/page-address.ts'
import { TabIcon } from '../../../common/pages/tab-icon.tsx'

export type OmnibarRow = {
  id: string
  name: string
  icon: ReactNode
  run: () => void
  detail?: string
  /** The text that Tab puts into the field. */
  fill?: string
  /** Running the row ends the editing itself, possibly later. */
  leavesItself?: boolean
}

/** The functions that open what a row stands for. */
export type FieldOpeners = {
  openApp: (slug: string) => void
  openFile: (hostPath: string) => void
  openFolder: (hostPath: string) => void
  /** Opens the window's search with these words. */
  openSearch: (words: string) => void
  openSite: (url: string) => void
}

/** The content of the folder that the typed text refers to. */
export type TypedFolderContent = {
  entries: readonly ComputerEntry[]
  /** `lead` is the text before the name that is being typed, and `prefix` is that name so far. */
  lead: string
  prefix: string
}

/** Set if the text is a path. `open` looks it up. */
type PathTyped = { path: TypedPath; name?: string; open: () => void }

export type RowSources = {
  /** The apps that screens can name, the person's own first. */
  apps?: readonly NamedApp[]
  typed: string
  canComplete: boolean
  listed?: TypedFolderContent
  /** One page for each site, last visited first. Addresses are completed from these. */
  pages: readonly HistoryPage[]
  /** All pages that can be found, also last visited first. */
  visited: readonly HistoryPage[]
  path?: PathTyped
  /** What other people search for. */
  suggestions: readonly string[]
}

/** Return runs the first row. If there is a completion, the first row stands for the typed text together with it. */
export type OfferedRows = { rows: readonly OmnibarRow[]; completion: string }

const MOST_PAGES = 5
const MOST_ENTRIES = 6
const MOST_APPS = 2
/** How many names from the tab's current folder are offered beside the pages. */
const MOST_NEARBY = 3
const MOST_SUGGESTIONS = 4

export function addressRows(sources: RowSources, open: FieldOpeners): OfferedRows {
  if (!sources.typed.trim()) return { rows: [], completion: '' }
  return sources.path ? rowsForPath(sources, sources.path, open) : rowsForWords(sources, open)
}

function rowsForPath({ canComplete, listed, typed }: RowSources, { name, open: look, path }: PathTyped, open: FieldOpeners): OfferedRows {
  const found = listed ? matchEntries(listed.prefix, listed.entries).slice(0, MOST_ENTRIES) : []
  const best = found.at(0)
  const isWhole = !listed?.prefix || found.some((entry) => entry.name === listed.prefix)
  const isBegun = best !== undefined && !isWhole && best.name.toLowerCase().startsWith(listed!.prefix.toLowerCase())
  const completion = canComplete && isBegun ? best.name.slice(listed!.prefix.length) : ''
  const entries = found.map((entry) => entryRow(entry, listed!, open))
  const own = pathRow(name ?? path.shown, look, typedFileName(path))
  const ordered = completion ? [entries[0], own, ...entries.slice(1)] : [own, ...entries]
  return { rows: path.alsoSearch ? [...ordered, searchRow(typed, open), ownSearchRow(typed, open)] : ordered, completion }
}

function rowsForWords({ apps = [], canComplete, listed, pages, suggestions, typed, visited }: RowSources, open: FieldOpeners): OfferedRows {
  const words = typed.trim()
  const completion = canComplete ? addressCompletion(typed, pages) : ''
  const completed = completion ? pageAt(typed + completion, pages) : undefined
  const address = resolveUrlOrSearch(words)!
  const isSearch = address === webSearchUrl(words)
  const search = searchRow(words, open)
  const first = completed ? pageRow(completed, open) : isSearch ? search : siteRow(address, open)
  const others = matchPages(typed, visited).map((page) => pageRow(page, open))
  const nearby = listed?.prefix ? matchEntries(listed.prefix, listed.entries).slice(0, MOST_NEARBY) : []
  const rows = [
    first,
    ...others.filter(({ id }) => id !== first.id).slice(0, MOST_PAGES),
    ...matchNames(words, apps, nameOfApp)
      .slice(0, MOST_APPS)
      .map((app) => appRow(app, open)),
    ...nearby.map((entry) => entryRow(entry, listed!, open)),
    ...(first === search ? [] : [search]),
    ownSearchRow(words, open),
    // Last, because they arrive later than the others, and must not move them.
    ...(isSearch ? suggestions.filter((text) => text !== words).slice(0, MOST_SUGGESTIONS) : []).map((text) => suggestionRow(text, open)),
  ]
  return { rows, completion: completed ? completion : '' }
}

/** The visited page, or a visited site's start page, that an address without a scheme refers to. */
function pageAt(text: string, pages: readonly HistoryPage[]): Pick<HistoryPage, 'title' | 'url'> | undefined {
  const address = text.toLowerCase().replace(/^www\./, '')
  const page = pages.find(({ url }) => bareAddress(url).toLowerCase() === address)
  if (page) return page
  const onSite = pages.find(({ url }) => bareAddress(url).split('/', 1)[0].toLowerCase() === address)
  return onSite && { url: new URL('/', onSite.url).href }
}

function pageRow({ title, url }: Pick<HistoryPage, 'title' | 'url'>, { openSite }: FieldOpeners): OmnibarRow {
  const address = shownAddress(url)
  return {
    id: `page:${url}`,
    name: title ?? address,
    ...(title && { detail: address }),
    fill: bareAddress(url),
    icon: <TabIcon url={url} />,
    run: () => openSite(url),
  }
}

const nameOfApp = ({ name }: NamedApp) => name

const appRow = ({ icon, name, site, slug, title = name }: NamedApp, { openApp }: FieldOpeners): OmnibarRow => ({
  id: `app:${slug}`,
  name: title,
  icon: <AppIcon icon={icon} name={name} site={site} size="sm" />,
  run: () => openApp(slug),
})

const siteRow = (url: string, { openSite }: FieldOpeners): OmnibarRow => ({
  id: `page:${url}`,
  name: shownAddress(url),
  icon: <TabIcon url={url} />,
  run: () => openSite(url),
})

const searchRow = (words: string, { openSite }: Pick<FieldOpeners, 'openSite'>): OmnibarRow => ({
  id: 'search',
  name: webSearchLabel(words),
  icon: <Search />,
  run: () => openSite(webSearchUrl(words)),
})

/** The search takes the keyboard itself. */
const ownSearchRow = (words: string, { openSearch }: Pick<FieldOpeners, 'openSearch'>): OmnibarRow => ({
  id: 'own-search',
  name: `Search chats, files and settings for “${words}”`,
  icon: <Search />,
  leavesItself: true,
  run: () => openSearch(words),
})

const suggestionRow = (text: string, { openSite }: FieldOpeners): OmnibarRow => ({
  id: `suggestion:${text}`,
  name: text,
  fill: text,
  icon: <Search />,
  run: () => openSite(webSearchUrl(text)),
})

function entryRow({ kind, name, path }: ComputerEntry, { lead }: TypedFolderContent, { openFile, openFolder }: FieldOpeners): OmnibarRow {
  const isFolder = kind === 'folder'
  const separator = lead.includes('\\') && !lead.includes('/') ? '\\' : '/'
  return {
    id: `entry:${path}`,
    name,
    fill: lead + name + (isFolder ? separator : ''),
    icon: isFolder ? <SystemFolderIcon /> : <FileTypeIcon fileName={name} />,
    run: () => (isFolder ? openFolder(path) : openFile(path)),
  }
}

/** A row for a typed path. Without a file name, it has the icon of a folder. */
const pathRow = (name: string, run: () => void, fileName?: string): OmnibarRow => ({
  id: 'path',
  name,
  icon: fileName === undefined ? <SystemFolderIcon /> : <FileTypeIcon fileName={fileName} />,
  leavesItself: true,
  run,
})

/** The suggestions that remain when a typed path wasn't found. */
export function missedRows(missed: LocatedTypedPath, typed: string, open: Pick<FieldOpeners, 'openFolder' | 'openSite'>): OfferedRows {
  const nearest = missed.kind === 'missing' ? missed.nearest : undefined
  const folder: OmnibarRow | undefined =
    nearest === undefined
      ? undefined
      : {
          id: 'nearest',
          name: displayHostPath(nearest, api?.homeDir),
          detail: 'Closest folder',
          icon: <SystemFolderIcon />,
          run: () => open.openFolder(nearest),
        }
  return { rows: [...(folder ? [folder] : []), searchRow(typed, open)], completion: '' }
}
