import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { fileUrlOf, hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { matchScreen } from '../../../../shared/screen-routes.ts'
import { hostGroupOf, ownerOfHostGroup } from '../../../../shared/tab-groups.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { getFileType } from '../../../common/file-visuals/file-kinds.ts'
import type { PageTab, WindowTab } from '../../../common/tabs/model/window-tab.ts'
import { hostsOfGroup } from '../panel/page-hosts.ts'

// A tab at an HTML file can show the file as a page. That page is also a page tab, in a group that belongs only to the file's tab.

/** Pages whose tab was closed and is open again, because they ask the person something first. */
export const reopenedToAsk = new Set<string>()

/** What the tab has to do when its page navigates. */
export type HostedStep =
  /** The page went beyond either end of its own history. */
  | { kind: 'back' }
  | { kind: 'forward' }
  /** The page went to another file on this computer. */
  | { kind: 'file'; path: string }
  | { kind: 'site'; url: string }

/** What a page's address means for its tab. Returns undefined while the page is at the tab's file, whatever follows the path. */
export function hostedPageStep(address: string, fileUrl: string): Extract<HostedStep, { kind: 'file' | 'site' }> | undefined {
  if (/^https?:/i.test(address)) return { kind: 'site', url: address }
  const path = hostPathOfFileUrl(address)
  return path === undefined || path === hostPathOfFileUrl(fileUrl) ? undefined : { kind: 'file', path }
}

export function isPageFile(hostPath: string): boolean {
  return getFileType({ filename: hostPath }) === 'html'
}

/** The HTML file that a tab shows as a page. */
export function pageFileOfTab(tab: WindowTab): string | undefined {
  const screen = tab.kind === 'screen' ? matchScreen(tab.href) : undefined
  if (screen?.kind !== 'computer' || screen.file === undefined || screen.version !== undefined) return undefined
  return isPageFile(screen.file) ? expandHomePath(screen.file, api?.homeDir) : undefined
}

/** The page drawn inside a tab. */
export const hostedPageOf = (tabs: readonly WindowTab[], tabId: string): PageTab | undefined =>
  tabs.find((tab): tab is PageTab => tab.kind === 'page' && tab.group === hostGroupOf(tabId))

/** The page that an agent drives in a tab, or the address to open for it. Returns undefined if the tab shows no page. */
export function agentPageOfTab(
  tabs: readonly WindowTab[],
  tab: WindowTab,
): { id: string } | { open: { group: string; url: string } } | undefined {
  if (tab.kind === 'page') return { id: tab.id }
  const file = pageFileOfTab(tab)
  if (file === undefined) return undefined
  const page = hostedPageOf(tabs, tab.id)
  return page ? { id: page.id } : { open: { group: hostGroupOf(tab.id), url: fileUrlOf(file) } }
}

type Undrawn = { pageId: string; tabs: readonly WindowTab[]; url: string; isDrawn?: (group: string) => boolean }

/** Handles a page that navigated while its file's tab isn't drawn. Returns that tab and what it has to do. */
export function undrawnHostedStep({ isDrawn = (group) => hostsOfGroup.has(group), pageId, tabs, url }: Undrawn) {
  const group = tabs.find(({ id }) => id === pageId)?.group
  const owner = group === undefined ? undefined : ownerOfHostGroup(group)
  if (group === undefined || owner === undefined || isDrawn(group)) return undefined
  const tab = tabs.find(({ id }) => id === owner)
  const file = tab && pageFileOfTab(tab)
  const step = file === undefined ? undefined : hostedPageStep(url, fileUrlOf(file))
  return step && { owner, step }
}

/** The pages whose tab used to be in the window and is gone. A page whose tab hasn't appeared yet isn't included. */
export function strandedHostedPages(
  tabs: readonly WindowTab[],
  { held, seen }: { held: ReadonlySet<string>; seen: ReadonlySet<string> },
): string[] {
  return tabs.flatMap(({ group, id }) => {
    const owner = group === undefined ? undefined : ownerOfHostGroup(group)
    return owner !== undefined && seen.has(owner) && !held.has(owner) ? [id] : []
  })
}
