import { linesInFile } from '@tesselwick/shared/chat-file-hrefs.ts'
import type { AskedTab } from '../../../../shared/browser/asked-tabs.ts'
import {
  BROWSER_HREF,
  chatHref,
  draftHref,
  fileHref,
  folderHref,
  matchScreen,
  type Screen,
  tasksOfHref,
  versionHref,
} from '../../../../shared/screen-routes.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import { chatOfGroup, draftOfGroup, isSiteGroup, newSiteGroup, pageHrefOf } from '../../../../shared/tab-groups.ts'
import { windowScreenAt } from '../../screen-names/window-screens.tsx'
import { runsScript } from '../../links/targets/runs-script.ts'
import type { AppTabs } from '../app-tabs/app-tabs.ts'
import { pagePlacementOf, screenPlacementOf, tasksPlacementOf, type OpenOptions, type Placing } from '../placement.ts'
import { groupOfAskingPage } from '../model/group-model.ts'
import { isFreshTab } from '../model/window-tab.ts'
import type { WindowTabs } from '../window-tabs/window-tabs.ts'
import type { LateBrowserTabs } from './browser-tabs.ts'

export type OpenersServices = {
  appTabs: AppTabs
  windowTabs: WindowTabs
  groupOnScreen: () => string | undefined
  setPaneOpen: (group: string, isOpen: boolean) => void
  browser: LateBrowserTabs
  isDeveloperMode: () => boolean
  /** Finds a path on this computer that a chat or the window has named. */
  hostPathOf: (path: string, chat?: string) => Promise<string | null | undefined>
  /** Scrolls to lines of a file, as soon as it is open in this window. */
  showLines?: (hostPath: string, lines: { first: number; last: number }) => void
  /** What the person finds at a path of this computer, such as a "file" or a "folder". */
  kindAt?: (hostPath: string) => Promise<string>
  hasChat: (screen: Extract<Screen, { kind: 'chat' | 'chatOfSession' }>) => boolean | Promise<boolean>
  /** If a path is a saved version, returns the file that it belongs to. */
  fileOfVersion?: (hostPath: string, chat: string) => Promise<string | undefined>
  /** Opens something that isn't shown in a tab, such as a setting. Returns false if this window doesn't have it. */
  openNamed: (kind: 'memory' | 'namedScreen' | 'project' | 'setting' | 'skill', name: string, options: OpenOptions) => boolean
  tell: (title: string, description: string) => void
}

/** Screens of which a window never needs two tabs. */
const ONE_OF_A_KIND = new Set<Screen['kind']>(['activity', 'extensions', 'releaseNotes'])

export type Openers = ReturnType<typeof createOpeners>

/**
 * Opens everything in a window. `placement.ts` decides where, depending on the options and on what the window shows. The code here carries
 * that out, so that links, agents and pages' scripts all follow the same rules.
 */
export function createOpeners(services: OpenersServices) {
  const { appTabs, groupOnScreen, openNamed, setPaneOpen, tell, windowTabs } = services

  const tabUp = () => {
    const group = groupOnScreen()
    return group === undefined ? undefined : windowTabs.selectedTabIn(group)
  }
  function placing(): Placing {
    const [groupUp, up] = [groupOnScreen(), tabUp()]
    return {
      ...(groupUp === undefined ? {} : { groupOnScreen: groupUp }),
      ...(up ? { up: { kind: up.kind, isFresh: isFreshTab(up) } } : {}),
    }
  }
  const revealPane = () => {
    const group = groupOnScreen()
    if (group !== undefined) setPaneOpen(group, true)
  }

  /** Shows the owner of a group: its chat, its draft or its site. */
  function goToGroup(group: string, { newTab = false } = {}): void {
    const draft = draftOfGroup(group)
    const href = isSiteGroup(group) ? pageHrefOf(group) : draft === undefined ? chatHref(group) : draftHref(draft)
    if (newTab) appTabs.open(href)
    else appTabs.showOrNavigate(href)
  }

  /** Like `goToGroup`, and also opens the pane with the group's tabs. */
  function showGroup(group: string): void {
    goToGroup(group)
    setPaneOpen(group, true)
  }

  /** Returns the id of the page's tab, or undefined if there is none yet. */
  function openPage(url: string, options: OpenOptions = {}): string | undefined {
    if (runsScript(url)) return undefined
    const browser = services.browser.now()
    if (!browser) {
      services.browser.whenThere(() => void openPage(url, options))
      return undefined
    }
    if (options.newWindow) {
      const group = newSiteGroup()
      const id = browser.openForAnotherWindow(url, group)
      appTabs.openInNewWindow(pageHrefOf(group))
      return id
    }
    const placement = pagePlacementOf(options, placing())
    switch (placement.kind) {
      case 'window-tab': {
        const group = newSiteGroup()
        const id = browser.open(url, { group, show: true })
        appTabs.open(pageHrefOf(group), { behind: [BROWSER_HREF], newTab: true, select: !placement.behind })
        return id
      }
      case 'window-site': {
        const group = newSiteGroup()
        const id = browser.open(url, { group, show: true })
        appTabs.navigate(pageHrefOf(group), { replace: placement.replace })
        if (!options.ownTab) browser.takeKeyboardOnArrival(id)
        return id
      }
      case 'group-behind': {
        const { activate, group, show } = placement
        if (show) goToGroup(group)
        const id = browser.openOrFocus(url, { group, show })
        if (show) setPaneOpen(group, true)
        else if (activate) windowTabs.select(id)
        return id
      }
      case 'navigate-up':
        revealPane()
        browser.navigate(url)
        return tabUp()?.id
      case 'own-tab':
        revealPane()
        return browser.openOrFocus(url)
      case 'new-page': {
        revealPane()
        const replaced = placement.replacesUp ? tabUp() : undefined
        const id = browser.open(url, replaced && { replacing: replaced })
        if (replaced && !options.ownTab) browser.takeKeyboardOnArrival(id)
        return id
      }
    }
  }

  const tellMissing = () => tell('Couldn’t open this link', 'This version of Tesselwick can’t open what it points to.')

  /** Opens a screen. If the address names a deleted chat, says so and leaves the window as it is. */
  function openScreen(href: string, options: OpenOptions = {}): void {
    const screen = matchScreen(href)
    const isThere = screen.kind === 'chat' || screen.kind === 'chatOfSession' ? services.hasChat(screen) : screen.kind !== 'chatLink'
    const open = (is: boolean) =>
      is ? openWhatIsThere(href, options) : tell('Couldn’t open this link', 'The chat it points to no longer exists.')
    if (typeof isThere === 'boolean') return open(isThere)
    // If the check fails, open the screen anyway, because it explains the error itself.
    void isThere.catch(() => true).then(open)
  }

  function openWhatIsThere(href: string, options: OpenOptions): void {
    if (windowScreenAt(href).of.forDevelopers && !services.isDeveloperMode()) return tellMissing()
    if (options.newWindow) return appTabs.openInNewWindow(href)
    const screen = matchScreen(href)
    const tasks = tasksOfHref(href)
    if (tasks?.chat !== undefined) return openTasks(href, tasks.chat, options)
    switch (screen.kind) {
      case 'memory':
      case 'namedScreen':
      case 'project':
      case 'setting':
      case 'skill':
        if (!openNamed(screen.kind, screen.name, options)) tellMissing()
        return undefined
      case 'chat':
      case 'chatLink':
      case 'chatOfSession':
      case 'inbox':
        return options.newTab ? appTabs.open(href, { select: !options.behind }) : appTabs.showOrNavigate(href)
      default:
        return placeScreen(href, options)
    }
  }

  function placeScreen(href: string, options: OpenOptions): void {
    const group = groupOnScreen()
    // A draft counts as a chat here, so that opening something never replaces a new chat that is being written.
    const isChatOnScreen = group !== undefined && !isSiteGroup(group)
    const placement = screenPlacementOf(href, options, { ...placing(), isChatOnScreen })
    switch (placement.kind) {
      case 'window-tab':
        return !placement.behind && ONE_OF_A_KIND.has(matchScreen(href).kind)
          ? appTabs.showOrOpen(href)
          : appTabs.open(href, { select: !placement.behind })
      case 'window-navigate':
        return appTabs.navigate(href)
      case 'group-behind':
        if (placement.show) goToGroup(placement.group)
        windowTabs.openOrFocusScreen(href, { group: placement.group, isOpened: true, select: placement.select })
        if (placement.show) setPaneOpen(placement.group, true)
        return undefined
      case 'group-open':
      case 'group-own-tab':
        revealPane()
        windowTabs.openOrFocusScreen(href, { isOpened: true, select: true })
        return undefined
      case 'group-navigate':
        revealPane()
        return windowTabs.navigate(href)
    }
  }

  /** Opens a chat's task, or its list of tasks, in a tab beside that chat. */
  function openTasks(href: string, owner: string, options: OpenOptions): void {
    const group = groupOnScreen()
    const up = windowTabs.selectedTabIn(owner)
    const placement = tasksPlacementOf(owner, options, {
      ...(group === undefined ? {} : { groupOnScreen: group }),
      ...(up?.kind === 'screen' ? { upInOwner: up.href } : {}),
    })
    if (placement.kind === 'in-place' && up) return windowTabs.visitHref(up.id, href)
    if (placement.kind === 'in-chat' && placement.navigatesWindow) goToGroup(owner, options)
    windowTabs.openOrFocusScreen(href, { group: owner, isOpened: true, select: true })
    setPaneOpen(owner, true)
    return undefined
  }

  const kindAt = async (hostPath: string) => services.kindAt?.(hostPath).catch(() => undefined)

  /** Finds a named path on this computer. Tells the person if it can't be reached. */
  async function reach(path: string, group = groupOnScreen()): Promise<{ hostPath: string; isFolder: boolean; chat?: string } | undefined> {
    const chat = group === undefined ? undefined : chatOfGroup(group)
    const [asked, isFolder] = withoutLastSeparator(path)
    const hostPath = await services.hostPathOf(asked, chat).catch(() => undefined)
    if (hostPath) return { hostPath, isFolder, ...(chat === undefined ? {} : { chat }) }
    if (/^(?:file|folder)$/.test((await kindAt(asked)) ?? '')) tell(`“${nameOf(asked)}” is closed to agents`, 'You can open it in Files.')
    else tell(`Nothing at “${path}”`, isFolder ? 'Not a folder Tesselwick can reach.' : 'Not a file Tesselwick can reach.')
    return undefined
  }

  /** The address that opens a path named by a chat. A path with a separator at its end is a folder. */
  async function addressOfPath(path: string, group?: string): Promise<string | undefined> {
    const reached = await reach(path, group)
    if (!reached) return undefined
    const { chat, hostPath, isFolder } = reached
    if (isFolder || (await kindAt(hostPath)) === 'folder') return folderHref(hostPath)
    // If the version's history can't be read, open it as an ordinary file.
    const file = chat === undefined ? undefined : await services.fileOfVersion?.(hostPath, chat).catch(() => undefined)
    return file === undefined || file === hostPath ? fileHref(hostPath) : versionHref(file, hostPath)
  }

  async function openPath(path: string, options: OpenOptions = {}): Promise<void> {
    const href = await addressOfPath(path, options.group)
    if (href === undefined) return
    const [lines, screen] = [linesInFile(path), matchScreen(href)]
    // A file's own name can end like the number of a line.
    if (lines && screen.kind === 'computer' && screen.file && !linesInFile(screen.file)) services.showLines?.(screen.file, lines)
    openScreen(href, options)
  }

  function openAskedPage({ background, isOpen, newWindow = false, tabId, targetId, url }: AskedTab): void {
    if (runsScript(url)) return
    const asking = newWindow ? undefined : groupOfAskingPage(targetId, windowTabs.state().tabs)
    // A page with a strip tab of its own has no tabs beside it.
    const group = asking !== undefined && isSiteGroup(asking) ? undefined : asking
    if (background && group !== undefined) services.browser.now()?.openBehind(url, group, { id: tabId, ...(isOpen && { isOpen }) })
    else if (isOpen) {
      const site = group ?? newSiteGroup()
      services.browser.now()?.open(url, { group: site, id: tabId, isOpen, show: true })
      if (group === undefined) appTabs.open(pageHrefOf(site), { behind: [BROWSER_HREF], newTab: true, select: !background })
    } else if (newWindow) openPage(url, { newWindow })
    else if (group === undefined) openPage(url, { newTab: true, behind: background })
    else openPage(url, { group, ownTab: true, show: true })
  }

  return { openPage, openScreen, openPath, addressOfPath, openAskedPage, goToGroup, setPaneOpen, showGroup }
}

/** Removes the separator at the end of a folder's path, except for a root, which consists of it. */
function withoutLastSeparator(path: string): [path: string, isFolder: boolean] {
  if (!/[/\\]$/.test(path)) return [path, false]
  const cut = path.replace(/[/\\]+$/, '')
  return [cut === '' || /^[a-z]:$/i.test(cut) ? path : cut, true]
}
