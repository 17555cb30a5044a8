import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { tesselwickUrlOf } from '@tesselwick/shared/app-links.ts'
import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { DraftContext, DraftPath } from '../../../../shared/drafts.ts'
import { joinHostPath } from '../../../../shared/host-path.ts'
import { chatOfHref, matchScreen } from '../../../../shared/screen-routes.ts'
import { isSiteGroup } from '../../../../shared/tab-groups.ts'
import { tabIdentityOf } from '../../../../shared/tab-identity.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { isFreshTab, isHomeTab, stripKeyOf, type WindowTab } from '../../../common/tabs/model/window-tab.ts'
import { lineKeyOf, pathKeyOf } from './context-lines.ts'

/** What a chip beside a message stands for. Files and folders that aren't open in a tab are attachments of the composer instead. */
export type ContextItem = TabItem | { kind: 'chat'; chat: ChatId; key: string }
export type TabItem = {
  kind: 'tab'
  tab: WindowTab
  /** Whether the tab belongs to the message's own group. */
  owned: boolean
  /** The files and folders that the tab shows. Missing for a web page or a screen of the app. */
  items?: readonly DraftPath[]
  key: string
}

/** What a tab at Files shows: its folder, and what is selected there. */
export type Finder = { folder?: string; selected: readonly DraftPath[] }
export type FinderOf = (tab: WindowTab) => Finder | undefined
/** The keys of what the message already includes. */
export type HeldKeys = ReadonlySet<string>
const NOTHING_HELD: HeldKeys = new Set()

/** The files and folders that a tab shows, except those in `held`. Undefined for a tab that can't show any. */
export function includedItemsOf(tab: WindowTab, finder?: Finder, held = NOTHING_HELD, homeDir = api?.homeDir): DraftPath[] | undefined {
  return shownPathsOf(tab, finder, homeDir)?.filter((item) => !held.has(lineKeyOf(item)))
}

function shownPathsOf(tab: WindowTab, finder: Finder | undefined, homeDir: string | undefined): DraftPath[] | undefined {
  if (tab.kind === 'page') {
    const path = tab.url === undefined ? undefined : hostPathOfFileUrl(tab.url)
    return path === undefined ? undefined : [{ kind: 'file', path }]
  }
  const screen = matchScreen(tab.href)
  if (screen.kind !== 'computer') return undefined
  if (screen.file !== undefined) return [{ kind: 'file', path: expandHomePath(screen.version ?? screen.file, homeDir) }]
  if (finder?.selected.length) return Array.from(finder.selected)
  const folder = finder?.folder ?? joinHostPath(expandHomePath(screen.root, homeDir), screen.path)
  // "Recents" and the list of disks aren't folders that could be sent.
  return /^(?:\/|[a-z]:|\\\\)/i.test(folder) ? [{ kind: 'folder', path: folder }] : []
}

/** A tab as a chip of a group's next message. Undefined if it shows another chat, or nothing that could be sent. */
export function itemOfTab(
  tab: WindowTab,
  { finderOf, group, held, key = stripKeyOf(tab) }: { finderOf: FinderOf; group: string; held?: HeldKeys; key?: string },
): TabItem | undefined {
  const owned = tab.group === group
  const isAnothers = !owned && ((tab.group !== undefined && !isSiteGroup(tab.group)) || (tab.kind === 'screen' && isChat(tab.href)))
  const isStart: boolean = isFreshTab(tab) || isHomeTab(tab)
  if (isAnothers || isStart) return undefined
  const items = includedItemsOf(tab, finderOf(tab), held)
  if (items) return items.length ? { kind: 'tab', tab, owned, items, key } : undefined
  return owned || tab.kind === 'page' || tesselwickUrlOf(tab.href) !== undefined ? { kind: 'tab', tab, owned, key } : undefined
}

const isChat = (href: string) => chatOfHref(href) !== undefined || matchScreen(href).kind === 'chatOfSession'

/** The context lines that stand for a chip in the draft's file. */
export function linesOfItem(item: ContextItem): DraftContext[] {
  if (item.kind === 'chat') return [{ kind: 'chat', chat: item.chat }]
  return item.items ? Array.from(item.items) : linksOf(item.tab)
}

/** The context lines for what a tab shows. */
export const linesOfTab = (tab: WindowTab): DraftContext[] => includedItemsOf(tab) ?? linksOf(tab)

function linksOf(tab: WindowTab): DraftContext[] {
  const url = tab.kind === 'page' ? tab.url : tesselwickUrlOf(tab.href)
  return url === undefined ? [] : [{ kind: 'link', url }]
}

/** Identifies what a tab shows. Two tabs with the same key show the same thing. */
export function targetKeyOf(tab: WindowTab, homeDir = api?.homeDir): string {
  if (tab.kind === 'screen') return tabIdentityOf(tab.href, homeDir) ?? tab.href
  const path = tab.url === undefined ? undefined : hostPathOfFileUrl(tab.url)
  return path === undefined ? lineKeyOf({ kind: 'link', url: tab.url ?? tab.id }) : pathKeyOf(path)
}

/**
 * Returns a function that tells whether one of the tabs shows a path. It ignores what is selected there, because that changes with every
 * click.
 */
export function isInTabOf(tabs: readonly WindowTab[]): (path: string) => boolean {
  const shown = new Set(tabs.flatMap((tab) => (includedItemsOf(tab) ?? []).map(lineKeyOf)))
  return (path) => shown.has(pathKeyOf(path))
}
