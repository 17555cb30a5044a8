/*
 * Shows the unsent drafts as a searchable list that can be walked with the arrow keys. The list
 * filters and sorts the drafts and remembers which row was last focused, so that a single row is
 * in the tab order. Each row derives its name, its target and its icons from the draft together
 * with the window's tabs and staged comments. Opening a row either brings up its separate compose
 * window or navigates a tab, and discarding one first hands the focus to a neighbour.
 */
import { useQuery } from '@tanstack/react-query'
import { useAtomValue, useStore } from 'jotai'
import { MessageCircle, Trash2 } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useState } from 'react'
import type { Draft } from '../../../../shared/drafts.ts'
import { chatHref, draftHref } from '../../../../shared/screen-routes.ts'
import { draftGroupOf } from '../../../../shared/tab-groups.ts'
import { areDraftsHereAtom, draftsAtom } from '../../../common/base/drafts.ts'
import { chatListOptions } from '../../../common/chats/chat-list-options.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { CLOCK_TIME } from '../../../kit/tools/format-time.ts'
import { daysBetween } from '../../../kit/tools/relative-time.ts'
import { useProject } from '../projects/state/projects-query.ts'
import { IconButton } from '../../../kit/ui/icon-button.tsx'
import { useAppTabs } from '../../../common/tabs/app-tabs/use-app-tabs.ts'
import { isFor, stagedAsksAtom } from '../../../common/comments/staged-comments.ts'
import { dayHeading } from '../list/day-heading.ts'
import { emptyLineFor, type ChatFilters } from '../list/filters.ts'
import { focusComposerWhenDrawn } from '../../../kit/keyboard-focus/keyboard-hold.ts'
import { Marked } from '../list/search/marked.tsx'
import { foldText } from '@tesselwick/shared/folding.ts'
import { wordsOf } from '@tesselwick/shared/word-ranges.ts'
import { composeGroupsAtom } from '../../../common/tabs/compose-state.ts'
import { RowProject } from '../projects/late-projects.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'
import { useNow } from '../../../kit/hooks/use-now.ts'
import { discardedAtom } from './discarded.ts'
import { linesOfDraft, nameOfDraft } from './draft-title.ts'
import { isLeftEmpty } from './holds-something.ts'
import { useDrafts } from './use-drafts.ts'
import { includedItemsOf, targetKeyOf } from '../draft-context/context-item.ts'
import { isPathLine, lineKeyOf } from '../draft-context/context-lines.ts'
import { contextItemOf } from '../draft-context/draft-context.ts'
import { HeldMark, ItemMark } from '../draft-context/held-mark.tsx'
import { tabsIn } from '../../../common/tabs/model/group-model.ts'
import { isHomeTab } from '../../../common/tabs/model/window-tab.ts'

/** All unsent new messages, most recently changed first. */
export function DraftList({ filters: { project, search } }: { filters: ChatFilters }) {
  const store = useStore()
  const drafts = useAtomValue(draftsAtom)
  const areAllHere = useAtomValue(areDraftsHereAtom)
  const discarded = useAtomValue(discardedAtom)
  // These also determine what a draft contains.
  useAtomValue(windowTabsAtom)
  // The results of these two reads are unused, but the subscriptions matter: `isLeftEmpty` gets
  // the store itself, which doesn't make this component render again when tabs or comments change.
  useAtomValue(stagedAsksAtom)
  const [reached, setReached] = useState<string>()
  const words = wordsOf(search)
  // Drafts that are being sent are hidden too. Each search word must occur in the draft's own
  // text, so a draft that is merely called "2 files" isn't found by that name. Without search
  // words, `every` is true and nothing is filtered out.
  const listed = drafts
    .filter((draft) => !discarded.has(draft.id) && draft.sendingTo === undefined && !isLeftEmpty(store, draft))
    .filter((draft) => project === undefined || draft.projectId === project)
    .filter((draft) => words.every((word) => foldText(draft.words).includes(word)))
    .toSorted((one, other) => other.updatedAt - one.updatedAt)
  // If the remembered row has been filtered out or discarded, the top row takes its place.
  // Otherwise no row could be reached with Tab.
  const first = listed.some(({ id }) => id === reached) ? reached : listed.at(0)?.id

  if (!listed.length) {
    const empty = emptyLineFor({ place: 'drafts', search, tags: [] }, 0)
    // While `areAllHere` is false this renders nothing, so the list doesn't claim to be empty too
    // early.
    return areAllHere && <p className="px-4.5 py-6 text-sm text-balance wrap-anywhere text-muted-foreground">{empty}</p>
  }
  return (
    <ul
      aria-label="Drafts"
      className="min-h-0 flex-1 overflow-y-auto overscroll-contain px-2 pt-1.5 pb-2"
      data-chat-list=""
      onKeyDown={stepByArrows}
    >
      {listed.map((draft) => (
        <DraftRow draft={draft} isReached={draft.id === first} key={draft.id} onReach={() => setReached(draft.id)} search={search} />
      ))}
    </ul>
  )
}

function stepByArrows(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  // Combinations with modifier keys keep their usual meaning.
  if (step === undefined || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
  const rows = Array.from(event.currentTarget.querySelectorAll<HTMLElement>('[data-entry]'))
  // Looks in the button's parent, the whole row, so that the arrows also work while the row's
  // Discard button has the focus.
  const at = rows.findIndex((row) => row.parentElement?.contains(event.target as Node))
  event.preventDefault()
  // The list doesn't wrap around. On the first of three rows, ArrowUp asks for index -1, finds
  // nothing and leaves the focus where it is; ArrowDown goes to index 1.
  rows[at + step]?.focus()
}

type DraftRowProps = { draft: Draft; isReached: boolean; onReach: () => void; search: string }

function DraftRow({ draft, isReached, onReach, search }: DraftRowProps) {
  const { discard, popOutDraft } = useDrafts()
  const { model, showOrNavigate } = useAppTabs()
  const { selectedId, tabs } = model
  // The count only shows up in the name of a draft that has neither text nor attachments.
  const comments = useAtomValue(stagedAsksAtom).filter((ask) => isFor(ask, { kind: 'draft', draftId: draft.id })).length
  const isOut = useAtomValue(composeGroupsAtom).has(draftGroupOf(draft.id))
  const href = draft.chatId === undefined ? draftHref(draft.id) : chatHref(draft.chatId)
  // A reply is never marked as open here, since its `href` leads to the chat and not to a draft of
  // its own.
  const isOpen = draft.chatId === undefined && tabs.find(({ id }) => id === selectedId)?.pathname === href
  const name = nameOfDraft(draft, comments)
  const open = () => {
    // A draft that is in a compose group is brought up there, and the selected tab stays as it is.
    if (isOut) return popOutDraft(draft.id)
    showOrNavigate(href)
    focusComposerWhenDrawn()
  }
  return (
    <li className={cn('group/row relative rounded-md', isOpen ? 'bg-background shadow-xs-soft' : 'hover:bg-accent')} onFocus={onReach}>
      <button
        aria-current={isOpen ? 'page' : undefined}
        className="flex w-full flex-col gap-0.5 rounded-md py-2 pr-2.5 pl-4.5 text-left -outline-offset-3"
        data-entry=""
        onClick={open}
        tabIndex={isReached ? 0 : -1}
        type="button"
      >
        <span className="flex w-full items-center gap-1.5">
          {draft.projectId !== undefined && <RowProject project={draft.projectId} />}
          <span className="min-w-0 flex-1 truncate text-sm font-medium" dir="auto">
            <Marked search={search} text={name} />
          </span>
          <ChangedAt at={draft.updatedAt} />
        </span>
        <span className="flex h-4 w-full items-center gap-2 text-xs text-muted-foreground">
          <DraftMarks draft={draft} />
          <span className="min-w-0 flex-1 truncate" dir="auto">
            <DraftPeek draft={draft} search={search} />
          </span>
        </span>
      </button>
      <IconButton
        className="absolute top-1.25 right-1.5 size-6 p-0 opacity-0 group-hover/row:opacity-100 group-has-focus-visible/row:opacity-100"
        icon={Trash2}
        onClick={({ currentTarget }) => {
          // The focus has to move before the draft is discarded, because it would be lost together
          // with the row. The next row gets it, or the previous one if this is the last. That
          // row's `onFocus` then also makes it the one in the tab order.
          const row = currentTarget.closest('li')
          const next = row?.nextElementSibling ?? row?.previousElementSibling
          next?.querySelector<HTMLElement>('[data-entry]')?.focus()
          discard(draft.id)
        }}
        tabIndex={isReached ? 0 : -1}
        tooltip="Discard"
      />
    </li>
  )
}

/** Where the draft will be sent, and the rest of its text. */
function DraftPeek({ draft, search }: { draft: Draft; search: string }) {
  // `select` narrows the shared chat list to one title. It is undefined until the list has loaded
  // or if the chat isn't in it, and the text then says "a chat".
  const { data: chat } = useQuery({ ...chatListOptions, select: (rows) => rows.find(({ id }) => id === draft.chatId)?.title })
  const project = useProject(draft.projectId)
  // The first line is already the row's name. Blank lines are gone by now, so "Plan", an empty
  // line and "Call Monday" leave "Call Monday".
  const rest = linesOfDraft(draft).slice(1).join(' ')
  const where = draft.chatId !== undefined ? `Reply in ${chat ?? 'a chat'}` : project?.name
  return (
    <>
      {where !== undefined && <span className="text-soft-foreground">{where}</span>}
      {where !== undefined && rest !== '' && ' · '}
      <Marked search={search} text={rest} />
    </>
  )
}

/**
 * Shows the time for a draft changed today and a day heading for older ones. On hover or keyboard
 * focus the text turns invisible but keeps its width, so the name doesn't shift when the Discard
 * button appears in its place.
 */
function ChangedAt({ at }: { at: number }) {
  const now = useNow()
  return (
    <span className="min-w-5 text-right text-xs text-muted-foreground tabular-nums group-hover/row:invisible group-has-focus-visible/row:invisible">
      {daysBetween(at, now) === 0 ? CLOCK_TIME.format(at) : dayHeading(at, now)}
    </span>
  )
}

/** How many icons fit into a row. */
const ROW_MARKS = 4

/** Icons for what is sent with a draft: its tabs, then its context and attachments. */
function DraftMarks({ draft }: { draft: Draft }) {
  const state = useAtomValue(windowTabsAtom)
  // Keyed by what each icon stands for, so the same thing gets one icon however often it occurs.
  // The map keeps insertion order, which puts tabs first.
  const marks = new Map<string, ReactNode>()
  for (const tab of tabsIn(state, draftGroupOf(draft.id))) {
    const [item] = includedItemsOf(tab) ?? []
    // A tab that includes a file or folder uses that item's line key, the same kind of key as the
    // saved lines below. This is how the two are recognised as one.
    if (!isHomeTab(tab)) marks.set(item ? lineKeyOf(item) : targetKeyOf(tab), <HeldMark tab={tab} />)
  }
  for (const line of [...(draft.context ?? []), ...(draft.attached ?? [])]) {
    const key = lineKeyOf(line)
    const item = contextItemOf(line, state.tabs)
    // The saved context can repeat what the draft's tabs show, and the tab's icon wins.
    if (marks.has(key)) continue
    if (isPathLine(line)) marks.set(key, <ItemMark item={line} />)
    else marks.set(key, item?.kind === 'tab' ? <HeldMark tab={item.tab} /> : <MessageCircle className="shrink-0" size={16} />)
  }
  // With six marks, the row shows four icons and "+2"; with four, there is no counter.
  if (!marks.size) return null
  return (
    <span className="flex shrink-0 items-center gap-1 text-muted-foreground" data-slot="draft-marks">
      {Array.from(marks.entries().take(ROW_MARKS), ([key, mark]) => (
        <span className="flex *:size-3.5" key={key}>
          {mark}
        </span>
      ))}
      {marks.size > ROW_MARKS && <span className="text-xs tabular-nums">+{marks.size - ROW_MARKS}</span>}
    </span>
  )
}
