import { tesselwickLinkOf } from '@tesselwick/shared/app-links.ts'
import type { Draft, DraftContext } from '../../../../shared/drafts.ts'
import type { WindowTab } from '../../../common/tabs/model/window-tab.ts'
import { isPathLine, lineKeyOf } from './context-lines.ts'
import { itemOfTab, linesOfItem, targetKeyOf, type ContextItem, type FinderOf, type HeldKeys, type TabItem } from './context-item.ts'

export type DraftInWindow = {
  allTabs: readonly WindowTab[]
  /** The draft's own tabs, in their order. */
  band: readonly WindowTab[]
  draft: Pick<Draft, 'attached' | 'context'>
  finderOf: FinderOf
  group: string
}

const attachedKeys = ({ attached = [] }: DraftInWindow['draft']): HeldKeys => new Set(attached.map(lineKeyOf))

/** The context lines of each tab in the draft's group. */
export const bandTabLines = ({ band, finderOf, group }: Pick<DraftInWindow, 'band' | 'finderOf' | 'group'>, held?: HeldKeys) =>
  band.map((tab) => {
    const item = itemOfTab(tab, { finderOf, group, held })
    return { tab, lines: item ? linesOfItem(item) : [] }
  })

/**
 * A draft's chips, without duplicates: first its tabs, then what its context names. Attachments aren't included, because the text shows
 * them.
 */
export function draftContextItems(given: DraftInWindow): ContextItem[] {
  const { allTabs, draft, finderOf, group } = given
  const held = new Set(attachedKeys(draft))
  const shown = new Set<string>()
  const own: ContextItem[] = []
  for (const { lines, tab } of bandTabLines(given, attachedKeys(draft))) {
    const keys = lines.map(lineKeyOf)
    const isCovered = keys.length > 0 && keys.every((key) => shown.has(key))
    for (const key of keys) shown.add(key)
    const item = isCovered ? undefined : itemOfTab(tab, { finderOf, group, held })
    if (!item || own.some(({ key }) => key === item.key)) continue
    own.push(item)
    for (const line of item.items ?? []) held.add(lineKeyOf(line))
  }
  const named = new Map<string, ContextItem>()
  for (const line of draft.context ?? []) {
    const item = shown.has(lineKeyOf(line)) ? undefined : contextItemOf(line, allTabs)
    if (item && !named.has(item.key)) named.set(item.key, item)
  }
  return [...own, ...named.values()]
}

/** The chip of a context line. Undefined for files and folders, which are attached to the text. */
export function contextItemOf(line: DraftContext, allTabs: readonly WindowTab[]): ContextItem | undefined {
  if (isPathLine(line)) return undefined
  const key = lineKeyOf(line)
  if (line.kind === 'chat') return { kind: 'chat', chat: line.chat, key }
  const href = tesselwickLinkOf(line.url)?.href
  if (href !== undefined) return { kind: 'tab', tab: { id: key, kind: 'screen', href }, owned: false, key }
  // Use the page's own tab if it is open, so that the page's text can be sent.
  const open = allTabs.find((tab) => tab.kind === 'page' && tab.url === line.url)
  return { kind: 'tab', tab: open ?? { id: key, kind: 'page', title: line.url, url: line.url }, owned: false, key }
}

/** What the window shows behind a draft, as a chip to offer. Undefined if the draft already includes it. */
export function draftSuggestionOf({ inView, ...given }: DraftInWindow & { inView: WindowTab | undefined }): TabItem | undefined {
  const { band, draft, finderOf, group } = given
  if (!inView || band.some((tab) => targetKeyOf(tab) === targetKeyOf(inView))) return undefined
  const item = itemOfTab(inView, { finderOf, group })
  if (!item) return undefined
  const carried = new Set([...attachedKeys(draft), ...(draft.context ?? []).map(lineKeyOf)])
  for (const each of draftContextItems(given)) for (const line of linesOfItem(each)) carried.add(lineKeyOf(line))
  const lines = linesOfItem(item)
  return lines.length && lines.every((line) => carried.has(lineKeyOf(line))) ? undefined : item
}

type ChatInWindow = {
  chat: string
  finderOf: FinderOf
  inView: WindowTab | undefined
  /** The keys of what the chat's messages and the next one already include. */
  held: HeldKeys
}

/** What the window shows behind a chat's small window, as a chip to offer for the next message. */
export function chatSuggestionOf({ chat, finderOf, held, inView }: ChatInWindow): TabItem | undefined {
  const item = inView && inView.group !== chat ? itemOfTab(inView, { finderOf, group: chat }) : undefined
  const lines = item ? linesOfItem(item) : []
  return lines.length && !lines.every((line) => held.has(lineKeyOf(line))) ? item : undefined
}
