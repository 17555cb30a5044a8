/*
 * Turns the words typed in the command menu into its rows, and supplies the groups of recent
 * things for a new tab. Both hooks collect lists from the services context, queries and other
 * hooks, and pass them with the same kind of actions to the row builders. Words that form a path
 * add one more row on top, which is run by an opener that keeps its state in a closure outside
 * React. That opener acts on an answer only while the path is still the one being looked for, so
 * it has to be cancelled when the path changes or the menu goes away.
 */
import { useQuery } from '@tanstack/react-query'
import { useSetAtom } from 'jotai'
import { FolderSearch } from 'lucide-react'
import { useContext, useEffect, useMemo, useState } from 'react'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { chatHref, fileHref, folderHref, SCREEN_ROUTES } from '../../../shared/screen-routes.ts'
import { openClearBrowsingData } from '../../common/modals/clear-browsing-data-modal.ts'
import { openSettings } from '../../common/modals/settings-modal.ts'
import { useCanSignInTo } from '../../common/providers/use-platform.ts'
import { api } from '../../common/base/bridge-api.ts'
import { chatListOptions } from '../../common/chats/chat-list-options.ts'
import { holdUntilFocused } from '../../kit/keyboard-focus/keyboard-hold.ts'
import { onDemand } from '../../kit/tools/on-demand.ts'
import type { SettingsTab } from '../../common/settings/settings-tabs.ts'
import { noteTypedPage } from '../../common/pages/use-browser-history.ts'
import { writeOnceOpen } from '../../common/files/live/write-once-open.ts'
import { useComputerVolumes } from '../../common/files/trail/use-computer-volumes.ts'
import { type TypedPath, typedPathOf } from '../../common/files/typed-path/typed-path.ts'
import { screenPresentation } from '../../common/screen-names/window-screens.tsx'
import { PLACES } from '../../common/screen-names/place-icon.tsx'
import { useWindow } from '../../common/tabs/context.ts'
import { useShell } from '../../common/tabs/shell-context.ts'
import type { CommandMenuRow } from './menu-row.ts'
import { createRowOrder } from './row-order.ts'
import { menuRows, recentGroups, type MenuActions, type RecentGroup } from './rows.tsx'
import { useFilesNamed } from './use-files-named.ts'
import { CommandMenuServicesContext, type LocatedPath } from './services.ts'
import { soughtLineAtom } from '../chat/sought-line.ts'
import { useSaidChats } from '../chat/list/search/use-said-chats.ts'
import { useSettingsTabs } from '../settings/use-settings-tabs.ts'

/**
 * Leaves out blank chats. Both steps make new arrays, so the list in the query cache stays
 * unsorted for its other readers.
 */
const newestFirst = (chats: readonly ChatListRow[]) =>
  chats.filter(({ isBlank }) => !isBlank).toSorted((one, other) => other.updatedAt - one.updatedAt)
/**
 * Kept at module level so that `select` is the same function in each render and the query doesn't
 * sort again without new data.
 */
const newestChats = { ...chatListOptions, select: newestFirst }

const otherScreens = () => [SCREEN_ROUTES.activity, SCREEN_ROUTES.extensions].map((href) => ({ href, ...screenPresentation(href) }))

/**
 * One shared array, because a fresh `[]` as a default would change in each render and defeat the
 * memos that depend on it.
 */
const NONE: readonly never[] = []
/**
 * Takes the place of a service hook that isn't given, so that the callers can call it
 * unconditionally.
 */
const useNone = () => NONE

/** What was opened last, for a new tab. `hasChatsBeside` says that the inbox already lists the chats. */
export function useRecentGroups(hasChatsBeside: boolean): readonly RecentGroup[] {
  const { useFiles = useNone, usePages = useNone } = useContext(CommandMenuServicesContext)
  const files = useFiles(hasChatsBeside)
  const pages = usePages(hasChatsBeside)
  const { data: chats = NONE } = useQuery(newestChats)
  const volumes = useComputerVolumes()
  const actions = useMenuActions()
  return useMemo(
    () => recentGroups({ chats, files, pages, volumes }, actions, hasChatsBeside),
    [actions, chats, files, hasChatsBeside, pages, volumes],
  )
}

function useMenuActions(): MenuActions {
  const { runCommand } = useContext(CommandMenuServicesContext)
  const { openPage, openScreen } = useWindow()
  const { goToPlace } = useShell()
  const seekLine = useSetAtom(soughtLineAtom)
  return useMemo(
    (): MenuActions => ({
      clearBrowsingData: openClearBrowsingData,
      goToPlace,
      openChat(id, found) {
        // Set before the screen opens. Without `found` this stores undefined, which clears a line
        // sought earlier.
        seekLine(found && { chat: id, ...found })
        openScreen(chatHref(id))
      },
      openFile(hostPath) {
        writeOnceOpen(hostPath)
        openScreen(fileHref(hostPath))
      },
      openPage,
      openTypedPage(url, options) {
        noteTypedPage(url, options)
        openPage(url)
      },
      openScreen,
      openSettings: (tab, mark) => openSettings(mark === undefined ? { kind: 'page', tab } : { kind: 'row', mark, tab }),
      runCommand: (id) => runCommand?.(id),
    }),
    [goToPlace, openPage, openScreen, runCommand, seekLine],
  )
}

/** The command menu's rows for the words typed. `leaveTo` closes the menu and opens what was found at a typed path. */
export function useCommandMenuRows(
  words: string,
  leaveTo: (open: () => void) => void,
): { isSearching: boolean; rows: readonly CommandMenuRow[]; openTypedPath: () => void } {
  const services = useContext(CommandMenuServicesContext)
  const { apps, debugPages, locatePath, useCommands = useNone, useFiles = useNone, usePages = useNone } = services
  // Blanks alone don't count as a search, but `words` itself is passed on untrimmed.
  const isLooking = words.trim() !== ''
  const pages = usePages(isLooking)
  const files = useFiles(isLooking)
  const commands = useCommands()
  const { openScreen } = useWindow()
  const { data: chats } = useQuery(newestChats)
  // The function is passed uncalled, so it runs on the first render only and the rows' memo sees
  // the same array afterwards.
  const [screens] = useState(otherScreens)
  const tabs = useSettingsTabs()
  const settingsTabs = useMemo(() => tabs.map((name) => ({ name })), [tabs])
  const actions = useMenuActions()
  const findSettings = useFindSettings(tabs)
  const { isLooking: isReadingChats, lines } = useSaidChats(words)
  const volumes = useComputerVolumes()
  const { files: found, isLooking: isFinding } = useFilesNamed(words)
  const [order] = useState(createRowOrder)
  const rows = useMemo(() => {
    const known = {
      apps,
      chats: chats ?? [],
      commands,
      debugPages,
      files,
      findSettings,
      found,
      lines,
      pages,
      screens,
      settingsTabs,
    }
    return order.arrange(words, menuRows(words, { ...known, places: PLACES, volumes }, actions))
  }, [actions, apps, chats, commands, debugPages, files, findSettings, found, lines, order, pages, screens, settingsTabs, volumes, words])

  // Stays undefined without a `locatePath` service, and then no path row is offered.
  const typedPath = locatePath && typedPathOf(words, api?.platform ?? '')
  const [note, setNote] = useState<TypedPathNote>()
  // A new `locatePath` makes a new opener, and the effect below then cancels the old one.
  const opener = useMemo(() => locatePath && createTypedPathOpener({ locate: locatePath, tell: setNote }), [locatePath])
  // The string, not the object, is the effect's dependency: an equal path in a new object must not
  // cancel a running lookup.
  const typed = typedPath?.typed
  // A slow disk may answer when the person has closed the menu or wants something else.
  useEffect(() => () => opener?.cancel(), [opener, typed])
  const openTypedPath = () =>
    void opener?.open(typedPath, ({ isFile, path }) => leaveTo(() => openScreen(isFile ? fileHref(path) : folderHref(path))))
  // Leaves out the lookup of a typed path, which reports in its own row instead.
  const isSearching = isReadingChats || isFinding
  if (!typedPath) return { isSearching, rows, openTypedPath }
  // A note outlives the words it was made for. With a note for `/a` and `/ab` now typed, the two
  // differ and the row says “On this computer” again.
  const own = note?.typed === typedPath.typed ? note : undefined
  const row: CommandMenuRow = {
    type: 'item',
    id: `path:${typedPath.typed}`,
    label: typedPath.shown,
    icon: <FolderSearch size={16} />,
    detail: own ? (own.notice ?? 'Looking…') : 'On this computer',
    run: openTypedPath,
  }
  // The path row is added after the ordering, so it stays first whatever `arrange` does.
  return { isSearching, rows: [row, ...rows], openTypedPath }
}

const useSettingsSearch = onDemand(async () => {
  const [{ SETTINGS_INDEX }, { settingsNamed }] = await Promise.all([
    import('../../common/settings/settings-index.ts'),
    import('../settings/search/other-words.ts'),
  ])
  return { entries: SETTINGS_INDEX, settingsNamed }
})

/** Searches the fixed rows of the pages of Settings. Loaded once the menu has been opened. */
function useFindSettings(tabs: readonly SettingsTab[]) {
  // Until both modules have loaded there is no finder, and the rows are built without one. Its
  // arrival changes the memo's result and so rebuilds them.
  const search = useSettingsSearch(true)
  const canSignInTo = useCanSignInTo()
  return useMemo(() => {
    if (!search) return undefined
    const there = search.entries.filter(({ needs, tab }) => tabs.includes(tab) && (!needs || canSignInTo(needs)))
    return (words: string) => search.settingsNamed(there, words)
  }, [canSignInTo, search, tabs])
}

/** What the menu says about a typed path: that it is being checked, or why nothing opened. */
type TypedPathNote = { typed: string; notice?: string }

type Services = {
  locate: (path: TypedPath, onSlow: () => void) => Promise<LocatedPath>
  tell: (note: TypedPathNote | undefined) => void
}

/**
 * Opens typed paths. The same path is never checked twice at once. What the person types meanwhile doesn't join the path, but goes to what
 * opens, or back into the field.
 */
function createTypedPathOpener({ locate, tell }: Services) {
  // The path being looked up, or undefined when idle. It is also what a late answer is compared
  // with.
  let looking: string | undefined
  let letGoOfLetters = () => {}
  async function open(path: TypedPath | undefined, finish: (found: { isFile: boolean; path: string }) => void): Promise<void> {
    if (!path || looking === path.typed) return
    const { typed } = path
    looking = typed
    // Overwrites the previous release function, so a lookup of another path must have been
    // cancelled first. The effect in the hook does that when the typed path changes.
    letGoOfLetters = holdUntilFocused()
    const isCurrent = () => looking === typed
    // A rejected lookup becomes a `failed` result, so it takes the same way as an answer with a
    // notice.
    const located = await locate(path, () => isCurrent() && tell({ typed })).catch((): LocatedPath => ({
      kind: 'failed',
      notice: `Couldn’t search for “${path.shown}”.`,
    }))
    // The person has typed something else meanwhile.
    if (!isCurrent()) return
    // Cleared before `finish`, which closes the menu: the `cancel` that follows then finds nothing
    // running and leaves the held letters for the screen that opens.
    looking = undefined
    if ('notice' in located) {
      tell({ typed, notice: located.notice })
      letGoOfLetters()
    } else {
      tell(undefined)
      // `refused` has no notice either, so it ends here and leads to the folder address, as
      // `folder` does.
      finish({ isFile: located.kind === 'file', path: located.path })
    }
  }
  function cancel() {
    // Releases the letters only during a lookup. After a successful one they are still held for
    // what opens.
    if (looking !== undefined) letGoOfLetters()
    looking = undefined
  }
  return { open, cancel }
}
