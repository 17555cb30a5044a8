import { AppWindow, Bug, Folder, Globe, MessageCircle, Settings, SquareChevronRight, Star, type LucideIcon } from 'lucide-react'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { fromFirstFind, wordRanges } from '@tesselwick/shared/word-ranges.ts'
import type { ReactNode } from 'react'
import { folderOf, nameOfPath } from '../../../shared/host-path.ts'
import type { MenuCommand } from '../../../shared/menus.ts'
import { foldText } from '@tesselwick/shared/folding.ts'
import { nameSearch } from '../../../shared/name-search.ts'
import { folderHref, pathOf, SCREEN_ROUTES } from '../../../shared/screen-routes.ts'
import { api } from '../../common/base/bridge-api.ts'
import { fuzzyMatch, nameMatch, type FuzzyMatch } from '../../kit/find/fuzzy-match.ts'
import { formatAccelerator } from '../../kit/tools/format-accelerator.ts'
import type { SettingsEntry } from '../../common/settings/settings-index.ts'
import type { SettingsTab } from '../../common/settings/settings-tabs.ts'
import { siteFromWords } from '../../common/links/site-from-words.ts'
import { whenDrawn } from '../../kit/ui/late.tsx'
import { Favicon } from '../../common/links/site-icon.tsx'
import { pathWords, type Volume } from '../../common/files/trail/crumbs.ts'
import { CLOCK_TIME } from '../../kit/tools/format-time.ts'
import { dayHeading } from '../chat/list/day-heading.ts'
import { chatsWith } from '../chat/list/filters.ts'
import { chatDotOf } from '../chat/list/row/row-marks.tsx'
import { RowProject } from '../chat/projects/late-projects.ts'
import type { Place } from '../../common/screen-names/places.ts'
import type { CommandMenuItem, CommandMenuRow } from './menu-row.ts'
import type { MenuApp, MenuDebugPage, MenuFile, MenuPage } from './services.ts'
import { bareAddress, isWholeAddress } from '../../common/files/typed-path/matches.ts'

const MOST_CHATS = 12
/** These are found by their texts, and come last. */
const MOST_MENTIONING = 100
const MOST_PAGES = 5
const MOST_APPS = 5
const MOST_FILES = 5
/** Further files that were found on the disks. They come late, and after everything that could be meant more likely. */
const MOST_MORE_FILES = 30
const MOST_SETTINGS = 4
const MOST_COMMANDS = 4
const RECENT_CHATS = 8
/** How many of each kind a new tab lists, so that they fit below the message box. */
const RECENT_IN_TAB = 4

const FileTypeIcon = whenDrawn(async () => (await import('../../common/file-visuals/file-type-icon.tsx')).FileTypeIcon)

/** A screen that has no place in the rail. */
type MenuScreen = { href: string; title: string; icon: ReactNode }

export type MenuActions = {
  clearBrowsingData: () => void
  goToPlace: (place: Place) => void
  /** Opens a chat, at the line that was found for the words. */
  openChat: (id: ChatId, found?: { line: string; words: string }) => void
  openFile: (hostPath: string) => void
  openPage: (url: string) => void
  /** Opens the page at an address that the person typed, perhaps without a scheme. */
  openTypedPage: (url: string, options: { isSchemeGuessed: boolean }) => void
  openScreen: (href: string) => void
  /** Opens a page of Settings, or one of its rows. */
  openSettings: (tab: SettingsTab, mark?: string) => void
  runCommand: (id: string) => void
}

export type MenuSources = {
  /** Newest first. */
  chats: readonly ChatListRow[]
  places: readonly { id: Place; label: string; icon: LucideIcon }[]
  apps?: readonly MenuApp[]
  commands?: readonly MenuCommand[]
  debugPages?: readonly MenuDebugPage[]
  files?: readonly MenuFile[]
  /** The files and folders whose names hold the words, wherever they are, the best first. */
  found?: readonly MenuFile[]
  /** Finds single settings by the words. */
  findSettings?: (words: string) => readonly SettingsEntry[]
  /** The chats in which the words were said, each with the line that holds them. */
  lines?: ReadonlyMap<ChatId, string>
  pages?: readonly MenuPage[]
  screens?: readonly MenuScreen[]
  settingsTabs?: readonly { name: SettingsTab }[]
  /** The disks and cloud folders of this computer, by which people know where a file is. */
  volumes?: readonly Volume[]
}

export type RecentGroup = { label: string; items: readonly CommandMenuItem[] }
type RecentSources = Pick<MenuSources, 'chats' | 'files' | 'pages' | 'volumes'>
type RecentActions = Pick<MenuActions, 'openChat' | 'openFile' | 'openPage' | 'openScreen'>

/** What was opened last, for a new tab. Next to the inbox, these are files and pages instead of the same chats. */
export function recentGroups(sources: RecentSources, actions: RecentActions, hasChatsBeside: boolean): RecentGroup[] {
  const files = (sources.files ?? []).slice(0, RECENT_IN_TAB).map((item) => fileRow({ item }, { actions, ...sources }))
  const pages = (sources.pages ?? []).filter(hasNoFileIn(files)).slice(0, RECENT_IN_TAB)
  const groups = hasChatsBeside
    ? [
        { label: 'Recent files', items: files },
        { label: 'Recent pages', items: pages.map((item) => pageRow({ item }, { actions, ...sources })) },
      ]
    : [{ label: 'Recent chats', items: recentChats(sources, actions, RECENT_IN_TAB) }]
  return groups.filter(({ items }) => items.length)
}

function recentChats({ chats }: Pick<MenuSources, 'chats'>, actions: Pick<MenuActions, 'openChat'>, most: number): CommandMenuItem[] {
  const recent = chats.filter(({ archived }) => !archived).slice(0, most)
  const dateOf = datesOfAlike(recent)
  return recent.map((item) => chatRow({ item }, { actions, dateOf }))
}

/** A page on this computer needs no row beside that of its file. */
function hasNoFileIn(files: readonly CommandMenuItem[]): (page: MenuPage) => boolean {
  const shown = new Set(files.map(({ id }) => id))
  return ({ url }) => !shown.has(`file:${hostPathOfFileUrl(url)}`)
}

/** The rows that the menu finds for the words. Without words, it offers recent chats. */
export function menuRows(words: string, sources: MenuSources, actions: MenuActions): CommandMenuRow[] {
  const { apps = [], chats, commands = [], debugPages = [], pages = [], places, screens = [], settingsTabs = [] } = sources
  if (!words.trim()) return group('Recent chats', recentChats(sources, actions, RECENT_CHATS))
  const named = <Item extends object>(
    items: readonly Item[],
    fieldsOf: (item: Item) => readonly string[],
    rowOf: (match: FuzzyMatch<Item>) => CommandMenuItem,
    most?: number,
  ): CommandMenuItem[] =>
    nameMatch(items, fieldsOf, words, most).map((match) => ({ ...rowOf(match), ...(match.isPartial && { isPartial: true }) }))
  const goTo = [
    ...named(places, labelOf, (match) => placeRow(match, actions)),
    ...named(screens, titleOf, (match) => screenRow(match, actions)),
    ...named(settingsTabs, nameOf, (match) => settingsRow(match, actions)),
  ]
  const shownPlaces = group('Go to', goTo)
  const { files: shownFiles, more: moreFiles } = filesNamed(words, sources, actions)
  const isAlone = hasNoFileIn(shownFiles)
  const visited = fuzzyMatch(pages, pageFields, words, MOST_PAGES)
    .filter(({ item }) => isAlone(item))
    .map((match) => pageRow(match, { actions, ...sources }))
  const titled = nameMatch(chats, titleOf, words, MOST_CHATS)
  const mentioning = chatsMentioning(words, { ...sources, besides: new Set(titled.map(({ item }) => item)) })
  const dateOf = datesOfAlike([...titled.map(({ item }) => item), ...mentioning])
  const found = [
    ...group(
      'Chats',
      titled.map((match) => ({ ...chatRow(match, { actions, dateOf }), ...(match.isPartial && { isPartial: true }) })),
    ),
    ...group('Files', shownFiles),
    ...group('Pages', isWholeAddress(words.trim(), pages) ? typedFirst(words.trim(), visited, actions) : visited),
    ...group(
      'Apps',
      named(apps, nameOf, (match) => appRow(match, actions), MOST_APPS),
    ),
    ...group(
      'Debug pages',
      named(debugPages, labelOf, (match) => debugRow(match, actions)),
    ),
  ]
  const settings = (sources.findSettings?.(words) ?? []).slice(0, MOST_SETTINGS)
  const does = [
    ...group(
      'Settings',
      settings.map((entry) => settingRow(entry, actions)),
    ),
    ...group(
      'Commands',
      named(commands, labelOf, (match) => commandRow(match, actions), MOST_COMMANDS),
    ),
  ]
  // If the words begin a place's name, the place comes first. If they only match somewhere in it, the person's own things come first.
  const isNamed = goTo.some(({ label }) => label.toLowerCase().startsWith(words.trim().toLowerCase()))
  const clearing = group(
    'Browser',
    named(CLEARING, labelOf, (match) => clearingRow(match, actions)),
  )
  // These arrive a moment later, so nothing may come after them.
  const said = group(
    'Mentioned in',
    mentioning.map((item) => chatRow({ item }, { actions, dateOf, line: sources.lines?.get(item.id), words })),
  )
  const rows = [...(isNamed ? [...shownPlaces, ...found] : [...found, ...shownPlaces]), ...does, ...clearing]
  const all = [...rows, ...typedSite(words.trim(), rows, actions)]
  // With nothing in between, the files are one group.
  const isAfterFiles = all.at(-1)?.id === shownFiles.at(-1)?.id
  return [...all, ...(isAfterFiles ? moreFiles : group('More files', moreFiles)), ...said]
}

const CLEARING = [{ label: 'Clear browsing data' }]

const group = (label: string, items: CommandMenuItem[]): CommandMenuRow[] =>
  items.length ? [{ type: 'heading', id: `heading:${label}`, label }, ...items] : []

// Defined once each, because the search caches a list's texts by the function that returns them.
const titleOf = ({ title }: { title: string }) => [title]
const nameOf = ({ name }: { name: string }) => [name]
const labelOf = ({ label }: { label: string }) => [label]
const pageFields = ({ title, url }: MenuPage) => {
  const [name, address] = [title || pageNameOf(url), bareAddress(url)]
  return name === address ? [name] : [name, address]
}

/** The files that the person opened come first. Those with only some of the words matter only if no other has them all. */
function filesNamed(words: string, sources: MenuSources, actions: MenuActions): Record<'files' | 'more', CommandMenuItem[]> {
  const { files = [], found = [] } = sources
  const rowOf = (match: FuzzyMatch<MenuFile>) => fileRow(match, { actions, ...sources })
  const opened = nameMatch(files, nameOf, words, MOST_FILES)
  const whole = opened.filter(({ isPartial }) => !isPartial)
  const { fitOf } = nameSearch(words)
  const known = new Set(whole.map(({ item }) => item.path))
  // For a moment, these are still what was found for the letters before.
  const others = found.filter(({ name, path }) => !known.has(path) && fitOf(foldText(name)) !== undefined)
  const all = [...whole, ...others.map((item) => ({ item, ranges: wordRanges(item.name, words) }))].map(rowOf)
  if (!all.length) return { files: opened.map((match) => ({ ...rowOf(match), isPartial: true })), more: [] }
  return { files: all.slice(0, MOST_FILES), more: all.slice(MOST_FILES, MOST_FILES + MOST_MORE_FILES) }
}

/** What a page without a title is called. */
function pageNameOf(url: string): string {
  const path = hostPathOfFileUrl(url)
  return path === undefined ? bareAddress(url) : nameOfPath(path)
}

/** The other chats that the inbox finds for the words, by their texts. */
function chatsMentioning(
  words: string,
  { besides, chats, lines }: Pick<MenuSources, 'chats' | 'lines'> & { besides: ReadonlySet<ChatListRow> },
): ChatListRow[] {
  const named = chatsWith(words, chats)
  if (!lines?.size) return named.filter((chat) => !besides.has(chat)).slice(0, MOST_MENTIONING)
  const isNamed = new Set(named)
  return chats.filter((chat) => (isNamed.has(chat) || lines.has(chat.id)) && !besides.has(chat)).slice(0, MOST_MENTIONING)
}

/** Returns what gives the date of a chat whose title another one of them has, too. */
function datesOfAlike(chats: readonly ChatListRow[]): (chat: ChatListRow) => string | undefined {
  const byTitle = Map.groupBy(chats, ({ title }) => title.toLowerCase())
  const now = new Date()
  return ({ lastUserMessageAt: at, title }) =>
    (byTitle.get(title.toLowerCase())?.length ?? 0) > 1 ? `${dayHeading(at, now)}, ${CLOCK_TIME.format(at)}` : undefined
}

type ChatRowServices = {
  actions: Pick<MenuActions, 'openChat'>
  dateOf: (chat: ChatListRow) => string | undefined
  /** The line in which the words were found. */
  line?: string
  words?: string
}

function chatRow({ item: chat, ranges }: FuzzyMatch<ChatListRow>, { actions, dateOf, line, words = '' }: ChatRowServices): CommandMenuItem {
  const mark = chatDotOf(chat, 'one')
  const date = dateOf(chat)
  const detail = [chat.archived && 'Archived', line && fromFirstFind(line, words)].filter(Boolean).join(' · ')
  return {
    type: 'item',
    id: `chat:${chat.id}`,
    label: chat.title,
    ranges,
    icon: <MessageCircle size={16} />,
    ...(detail && { detail }),
    ...(mark && mark !== 'working' && { dot: <Dot mark={mark} /> }),
    ...((date ?? chat.project ?? (chat.starred || undefined)) !== undefined && { trailing: <ChatMarks chat={chat} date={date} /> }),
    run: () => actions.openChat(chat.id, line === undefined ? undefined : { line, words }),
  }
}

const ChatMarks = ({ chat: { project, starred }, date }: { chat: ChatListRow; date: string | undefined }) => (
  <>
    {date && <span className="text-xs text-muted-foreground tabular-nums">{date}</span>}
    {project !== undefined && <RowProject isNamed project={project} />}
    {starred && <Star aria-label="Starred" className="fill-current text-muted-foreground" role="img" size={14} />}
  </>
)

/** No site's name ends like this. Enter right after a file's name must not open a page while the file is still being looked for. */
const FILE_NAME =
  /^[^/:]+\.(?:aac|avi|bmp|csv|docx?|epub|flac|gif|heic|html?|ics|jpe?g|json|key|log|m4a|mkv|mp[34]|numbers|od[pst]|pages|pdf|png|pptx?|psd|rtf|svg|tiff?|txt|wav|webp|xlsx?|xml|ya?ml)$/i

/** Puts a typed address before the longer ones that were visited. Many sites are only at "www.", so a page that was visited there is the one. */
function typedFirst(words: string, visited: readonly CommandMenuItem[], actions: MenuActions): CommandMenuItem[] {
  const typed = bareAddress(siteFromWords(words)?.url ?? '')
  const isTyped = ({ id }: CommandMenuItem) => bareAddress(id.replace(/^page:/, '')) === typed
  const [same, longer] = [visited.filter(isTyped), visited.filter((one) => !isTyped(one))]
  return [...(same.length ? same : typedSite(words, visited, actions)), ...longer]
}

/** The page at a typed address, unless it was already found. Comes after all names, because a file's can look like an address. */
function typedSite(words: string, found: readonly CommandMenuRow[], { openTypedPage }: MenuActions): CommandMenuItem[] {
  if (FILE_NAME.test(words)) return []
  const url = siteFromWords(words)?.url
  if (!url || !/^https?:/.test(url) || found.some(({ id }) => id === `page:${url}` || id === `site:${url}`)) return []
  return [
    {
      type: 'item',
      id: `site:${url}`,
      label: bareAddress(url),
      detail: 'On the web',
      icon: <Globe size={16} />,
      run: () => openTypedPage(url, { isSchemeGuessed: !words.includes('://') }),
    },
  ]
}

type RowServices<Action extends keyof MenuActions> = { actions: Pick<MenuActions, Action> } & Pick<MenuSources, 'chats' | 'volumes'>

/** A page on this computer is where its file is. */
function pageRow({ item: { title, url }, ranges }: FuzzyMatch<MenuPage>, { actions, ...known }: RowServices<'openPage'>): CommandMenuItem {
  const path = hostPathOfFileUrl(url)
  const place = path === undefined ? title && bareAddress(url) : placeOfFile(path, known)
  return {
    type: 'item',
    id: `page:${url}`,
    label: title || pageNameOf(url),
    ranges,
    icon: <Favicon fallback={<Globe size={16} />} hasTooltip={false} url={url} />,
    ...(place && { detail: place }),
    run: () => actions.openPage(url),
  }
}

const fileRow = (
  { item: { isFolder, name, path }, ranges }: FuzzyMatch<MenuFile>,
  { actions, ...known }: RowServices<'openFile' | 'openScreen'>,
): CommandMenuItem => ({
  type: 'item',
  id: `file:${path}`,
  label: name,
  ranges,
  detail: placeOfFile(path, known),
  icon: isFolder ? <Folder size={16} /> : <FileTypeIcon fileName={name} />,
  run: () => (isFolder ? actions.openScreen(folderHref(path)) : actions.openFile(path)),
})

/** Where a file is. The app's own folders mean nothing to the person, so a file of a chat or a draft is described by that. */
function placeOfFile(path: string, { chats, volumes }: Pick<MenuSources, 'chats' | 'volumes'>): string {
  const folder = folderOf(path)
  const names = new Set(folder.split(/[\\/]/))
  const chat = chats.find(({ id }) => names.has(id))
  if (chat) return `Chat › ${chat.title}`
  if (/[\\/]\.tesselwick[\\/]drafts[\\/]/.test(folder)) return 'Not sent yet'
  return pathWords(folder, { home: api?.homeDir, volumes })
}

const appRow = ({ item: app, ranges }: FuzzyMatch<MenuApp>, { openScreen }: MenuActions): CommandMenuItem => ({
  type: 'item',
  id: `app:${app.slug}`,
  label: app.name,
  ranges,
  icon: app.icon ?? <AppWindow size={16} />,
  run: () => openScreen(pathOf(SCREEN_ROUTES.app, { slug: app.slug })),
})

const debugRow = ({ item: { label, to }, ranges }: FuzzyMatch<MenuDebugPage>, { openScreen }: MenuActions): CommandMenuItem => ({
  type: 'item',
  id: `debug:${to}`,
  label,
  ranges,
  icon: <Bug size={16} />,
  run: () => openScreen(to),
})

const placeRow = ({ item: { icon: Icon, id, label }, ranges }: FuzzyMatch<MenuSources['places'][number]>, { goToPlace }: MenuActions) => ({
  type: 'item' as const,
  id: `place:${id}`,
  label,
  ranges,
  icon: <Icon size={16} />,
  run: () => goToPlace(id),
})

const screenRow = ({ item: { href, icon, title }, ranges }: FuzzyMatch<MenuScreen>, { openScreen }: MenuActions) => ({
  type: 'item' as const,
  id: `screen:${href}`,
  label: title,
  ranges,
  icon,
  run: () => openScreen(href),
})

const settingsRow = ({ item: { name }, ranges }: FuzzyMatch<{ name: SettingsTab }>, { openSettings }: MenuActions) => ({
  type: 'item' as const,
  id: `settings:${name}`,
  label: name,
  ranges,
  detail: 'Settings',
  icon: <Settings size={16} />,
  run: () => openSettings(name),
})

const settingRow = (entry: SettingsEntry, { openSettings }: MenuActions) => ({
  type: 'item' as const,
  id: `settings:${entry.tab}:${entry.id}`,
  label: entry.title,
  detail: `Settings › ${entry.tab}`,
  icon: <Settings size={16} />,
  run: () => openSettings(entry.tab, entry.mark ?? entry.id),
})

const commandRow = ({ item: { accelerator, id, label }, ranges }: FuzzyMatch<MenuCommand>, { runCommand }: MenuActions) => ({
  type: 'item' as const,
  // The `dialog:` prefix says that the command takes the focus itself.
  id: `dialog:command:${id}`,
  label,
  ranges,
  icon: <SquareChevronRight size={16} />,
  ...(accelerator && { trailing: <span className="text-xs text-muted-foreground">{formatAccelerator(accelerator).join(' ')}</span> }),
  run: () => runCommand(id),
})

const clearingRow = ({ item: { label }, ranges }: FuzzyMatch<{ label: string }>, { clearBrowsingData }: MenuActions) => ({
  type: 'item' as const,
  id: 'dialog:clear-browsing-data',
  label,
  ranges,
  icon: <Globe size={16} />,
  run: clearBrowsingData,
})

const DOTS = {
  unread: { words: 'Unread', look: 'bg-presence' },
  waiting: { words: 'Waiting for your answer', look: 'bg-muted-foreground' },
}

const Dot = ({ mark }: { mark: keyof typeof DOTS }) => (
  <span aria-label={DOTS[mark].words} className={`size-1.75 shrink-0 rounded-full ${DOTS[mark].look}`} role="img" />
)
