import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import { fileUrlOf, hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { matchScreen } from '../../../../../shared/screen-routes.ts'
import { hostGroupOf, ownerOfHostGroup } from '../../../../../shared/tab-groups.ts'
import { api } from '../../../../lib/bridge-api.ts'
import { getFileType } from '../../../../lib/file-kinds.ts'
import type { PageTab, WindowTab } from '../../tab-model/window-tab.ts'
import { hostsOfGroup } from '../panel/page-hosts.ts'

// A tab at an HTML file draws the file as its page. That page is a page tab too, in a group which belongs to the file's tab alone.

/** What a move of such a page means for the tab that draws it. */
export type HostedStep =
  /** Past either end of the page's own history. */
  | { kind: 'back' }
  | { kind: 'forward' }
  /** To another file of this computer. */
  | { kind: 'file'; path: string }
  | { kind: 'site'; url: string }

/** What it means that the page of a file is at an address; nothing while it is at that file, whatever follows the path. */
export function hostedPageStep(address: string, fileUrl: string): Extract<HostedStep, { kind: 'file' | 'site' }> | undefined {
  if (/^https?:/i.test(address)) return { kind: 'site', url: address }
  const path = hostPathOfFileUrl(address)
  return path === undefined || path === hostPathOfFileUrl(fileUrl) ? undefined : { kind: 'file', path }
}

export function isPageFile(hostPath: string): boolean {
  return getFileType({ filename: hostPath }) === 'html'
}

/** The HTML file that a tab shows as its page. */
export function pageFileOfTab(tab: WindowTab): string | undefined {
  const screen = tab.kind === 'screen' ? matchScreen(tab.href) : undefined
  if (screen?.kind !== 'computer' || screen.file === undefined || screen.version !== undefined) return undefined
  return isPageFile(screen.file) ? expandHomePath(screen.file, api?.homeDir) : undefined
}

/** The page that is drawn inside a tab. */
export const hostedPageOf = (tabs: readonly WindowTab[], tabId: string): PageTab | undefined =>
  tabs.find((tab): tab is PageTab => tab.kind === 'page' && tab.group === hostGroupOf(tabId))

/** The page that an agent drives in a tab, or where it is to be opened; nothing for a tab that shows none. */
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

/** A page went elsewhere while nothing draws its file's tab: which tab that is, and what it means for it. */
export function undrawnHostedStep({ isDrawn = (group) => hostsOfGroup.has(group), pageId, tabs, url }: Undrawn) {
  const group = tabs.find(({ id }) => id === pageId)?.group
  const owner = group === undefined ? undefined : ownerOfHostGroup(group)
  if (group === undefined || owner === undefined || isDrawn(group)) return undefined
  const tab = tabs.find(({ id }) => id === owner)
  const file = tab && pageFileOfTab(tab)
  const step = file === undefined ? undefined : hostedPageStep(url, fileUrlOf(file))
  return step && { owner, step }
}

/** The pages whose tab was in the window and is no more. One whose tab is yet to come is left alone. */
export function strandedHostedPages(
  tabs: readonly WindowTab[],
  { held, seen }: { held: ReadonlySet<string>; seen: ReadonlySet<string> },
): string[] {
  return tabs.flatMap(({ group, id }) => {
    const owner = group === undefined ? undefined : ownerOfHostGroup(group)
    return owner !== undefined && seen.has(owner) && !held.has(owner) ? [id] : []
  })
}
