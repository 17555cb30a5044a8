/*
 * Lists the memories from a live query in groups, each below its chat and day. The list is cut to
 * the rows that `useGrowingList` allows before `groupMemories` sees it, and `end`, placed after
 * the last group, asks for more as it comes near. A `mark` from a link is matched against
 * `memoryAnchor`, the same function that gives each row its anchor, so the linked row is included
 * from the start. Import is offered above the list, or in the empty state, and only if `useAsk`
 * returns a function.
 */
import { useQuery } from '@tanstack/react-query'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useSetAtom } from 'jotai'
import { ChevronRight } from 'lucide-react'
import { useCallback, useState, type MouseEvent } from 'react'
import { chatHref } from '../../../../shared/screen-routes.ts'
import { settingsModalAtom } from '../../../common/modals/settings-modal.ts'
import { useGesturesFor } from '../../../common/files/open/use-gestures-for.ts'
import { chatListOptions } from '../../../common/chats/chat-list-options.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { SystemFolderIcon } from '../../../kit/icons/folder-glyph.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { dayHeading } from '../../chat/list/day-heading.ts'
import { useNow } from '../../../kit/hooks/use-now.ts'
import { useGrowingList } from '../growing-list.tsx'
import { settingAnchor } from '../../../common/settings/setting-anchor.ts'
import type { SettingsPageProps } from '../settings-pages.ts'
import { SettingsRows } from '../../../common/settings/settings-section.tsx'
import { useAsk } from '../use-ask.ts'
import { useShowFolder } from '../use-show-folder.ts'
import { groupMemories } from './group-memories.ts'
import { ImportDialog } from './import-dialog.tsx'
import { MemoryRow } from './memory-row.tsx'
import { SourceMarks } from './sources.tsx'

/** What agents remember about the person, grouped by the chats in which they learned it. */
export function MemorySection({ mark }: SettingsPageProps) {
  // Undefined until the first answer arrives. Later changes, such as a forgotten memory, arrive
  // through the same query, so no row has to update the list.
  const held = useQuery(liveOptions(rpcClient.workspace.memories.live.list)()).data
  const ask = useAsk()
  const now = useNow()
  const [isImporting, setImporting] = useState(false)
  // Gives -1 both while the list loads and when the mark is for something else. Adding 1 below
  // turns that into 0, which asks for no extra rows. A memory at index 900 asks for 901, so that
  // it is itself included.
  const marked = held?.memories.findIndex(({ name }) => memoryAnchor(name) === mark) ?? -1
  const { end, shown } = useGrowingList(held?.memories.length ?? 0, marked + 1)
  // Must stay below the hooks, since React needs the same hooks to run in each render.
  if (!held) return null
  // The cut may fall inside a group. When more rows arrive, that group gets longer but keeps its
  // key, which comes from its first memory, so its existing rows stay mounted.
  const groups = groupMemories(held.memories.slice(0, shown))
  return (
    <>
      <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
        <p className="min-w-0 flex-1 basis-48 text-pretty text-muted-foreground">
          Tesselwick keeps these in mind in every chat. Each is a file that you can change.
        </p>
        <RevealFolder dir={held.dir} />
      </div>
      {!groups.length && <EmptyMemories onImport={ask && (() => setImporting(true))} />}
      {groups.length > 0 && ask && <ImportEntry onOpen={() => setImporting(true)} />}
      {groups.map(({ chat, key, memories, newest }) => (
        <section className="grid gap-2" key={`${memories[0]?.path} ${key}`}>
          <GroupHeading chat={chat} newest={newest} now={now} />
          <SettingsRows>
            {memories.map((memory) => (
              <MemoryRow anchor={memoryAnchor(memory.name)} key={memory.path} memory={memory} />
            ))}
          </SettingsRows>
        </section>
      ))}
      {end}
      {ask && <ImportDialog isOpen={isImporting} onAsk={ask} onOpenChange={setImporting} />}
    </>
  )
}

/**
 * Links to a memory have to use this form, as in "memory:Fact 900". It is built from the name, so
 * a renamed memory gets another anchor.
 */
const memoryAnchor = (name: string) => `memory:${name}`

/**
 * Falls back to the day alone, in the full heading style, if no chat saved the memories or its
 * title isn't found. With a title, the day becomes a small note beside it.
 */
function GroupHeading({ chat, newest, now }: { chat?: ChatId; newest: number; now: Date }) {
  // Picks one title out of the shared chat list, so a heading renders again only when its own
  // result changes and not with each change to the list. `useCallback` keeps the function the same
  // between renders, which spares the query from searching again.
  const select = useCallback((rows: readonly ChatListRow[]) => rows.find(({ id }) => id === chat)?.title, [chat])
  const title = useQuery({ ...chatListOptions, select }).data
  return (
    <h3 className="flex min-w-0 items-baseline gap-2 text-sm font-semibold">
      {chat && title && <FromChat chatId={chat} title={title} />}
      <span className={chat && title ? 'shrink-0 text-xs font-normal text-muted-foreground' : undefined}>{dayHeading(newest, now)}</span>
    </h3>
  )
}

/** The chat that saved the memories below. A click opens it. */
function FromChat({ chatId, title }: { chatId: ChatId; title: string }) {
  const gestures = useGesturesFor()({ kind: 'screen', href: chatHref(chatId) })
  const setSettings = useSetAtom(settingsModalAtom)
  // Without a primary gesture there is nothing to open, so the title is plain text and not a
  // button that does nothing.
  if (!gestures.primary) return <span className="truncate">{title}</span>
  // Closes Settings before it passes the click on, as the chat opens behind the modal. Middle
  // clicks and the context menu go straight to the gestures and leave Settings open.
  const open = (event: MouseEvent) => {
    setSettings(null)
    gestures.onClick(event)
  }
  return (
    <button
      className="truncate underline decoration-border underline-offset-4 hover:decoration-current"
      onAuxClick={gestures.onAuxClick}
      onClick={open}
      onContextMenu={gestures.onContextMenu}
      type="button"
    >
      {title}
    </button>
  )
}

/**
 * Shares its anchor with `ImportEntry`. The two are never shown together, since one needs an empty
 * list and the other a filled one, so a link to "memory-import" finds one target in either case.
 * Without `onImport` the text remains but the button is left out.
 */
const EmptyMemories = ({ onImport }: { onImport?: () => void }) => (
  <div
    className="grid justify-items-center gap-3 rounded-xl border border-dashed border-input px-6 py-8 text-center"
    {...settingAnchor('memory-import')}
  >
    <SourceMarks />
    <div className="grid gap-1">
      <p className="font-medium">Tesselwick hasn’t remembered anything yet</p>
      <p className="max-w-[26rem] text-pretty text-muted-foreground">
        It remembers things as you chat. You can also bring in what ChatGPT, Claude, Gemini, or another AI already knows about you.
      </p>
    </div>
    {onImport && (
      <Button onClick={onImport} size="sm" type="button" variant="outline">
        Import from another AI
      </Button>
    )}
  </div>
)

/**
 * The compact form of the offer, for when there are memories to show below it. It opens the same
 * dialog.
 */
const ImportEntry = ({ onOpen }: { onOpen: () => void }) => (
  <button
    className="flex w-full items-center gap-3 rounded-xl px-3.5 py-2.5 text-left inset-ring inset-ring-border hover:bg-accent active:bg-accent"
    onClick={onOpen}
    type="button"
    {...settingAnchor('memory-import')}
  >
    <SourceMarks />
    <span className="min-w-0 flex-1">
      <span className="block font-medium">Import from another AI</span>
      <span className="block text-xs text-muted-foreground">Bring in what ChatGPT, Claude, Gemini, or any other AI knows about you.</span>
    </span>
    <ChevronRight className="shrink-0 text-muted-foreground" size={16} />
  </button>
)

/**
 * Takes its label from the hook along with the action, so that the wording and what the click does
 * stay together.
 */
function RevealFolder({ dir }: { dir: string }) {
  const { label, show } = useShowFolder()
  return (
    <Button onClick={() => show(dir)} size="sm" type="button" variant="outline" {...settingAnchor('memory-folder')}>
      <SystemFolderIcon className="size-4" />
      {label}
    </Button>
  )
}
