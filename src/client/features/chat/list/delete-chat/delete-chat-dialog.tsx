/*
 * Asks for confirmation before a chat is deleted, then deletes it and tidies up the window. The
 * modal atom holds the chat in question and decides whether the dialog is open, while the deferred
 * copy supplies the text. Two queries keyed by that chat's id add its tasks and what would be
 * lost. After the server has answered, the chat's row is painted as gone, a selected tab that
 * shows the chat goes to the inbox, and files that stayed behind are reported.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import type { Elsewhere } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { ListedTask } from '@tesselwick/workspace/lib/transcript/listed-task.ts'
import { useAtom, useStore } from 'jotai'
import { useState } from 'react'
import { osConventions } from '../../../../../shared/os-conventions.ts'
import { tellAtStake, type AtStake } from '../../../../../shared/at-stake-words.ts'
import { fewNamed } from '../../../../../shared/few-named.ts'
import { chatOfHref, INBOX_HREF } from '../../../../../shared/screen-routes.ts'
import { useDeferredModalState } from '../../../../kit/hooks/use-deferred-modal-state.ts'
import { nameInNotice } from '../../../../common/chats/change-chat.ts'
import { setArchived } from '../../../../common/chats/set-archived.ts'
import { paintChatRow } from '../../../../common/chats/chat-list-state.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { DeleteWithProgressDialog } from '../../../../common/base/delete-with-progress.tsx'
import { childTasksOptions } from '../../../../common/chats/tasks-query.ts'
import { appTabsAtom } from '../../../../common/tabs/app-tabs/app-tabs-atom.ts'
import { useStripActions } from '../../../../common/tabs/app-tabs/use-app-tabs.ts'
import { deleteChatModalAtom } from './delete-chat-modal.ts'

const NO_TITLES: readonly string[] = []
/**
 * Defined outside the component so that its identity is stable, which lets the query reuse the
 * selected titles until its data changes.
 */
const titlesOf = (tasks: readonly ListedTask[]) => tasks.map(({ title }) => title)

/** The person expects agents and programs to end with the chat, but may have forgotten what they entered in its pages. */
const toldEntries = (atStake: readonly AtStake[]) =>
  tellAtStake(
    atStake.filter(({ kind }) => kind === 'entries'),
    'Deleting the chat',
  )

/**
 * A reply that grew 59 minutes ago gives a warning, one from exactly 60 minutes ago doesn't. If
 * the other clock is ahead, the difference is negative and also counts as recent.
 */
const HOUR_MS = 60 * 60_000
/** A reply that has gone on within the last hour may still be written, and would be lost. */
const atWorkElsewhere = (elsewhere: Elsewhere | undefined) =>
  elsewhere && Date.now() - elsewhere.grewAt < HOUR_MS ? `${elsewhere.computer} may still be at work in this chat.` : undefined

/** Asks before a chat is moved to the trash, and says what will be deleted with it. */
export function DeleteChatDialog() {
  const client = useQueryClient()
  const store = useStore()
  const strip = useStripActions()
  const [asked, setAsked] = useAtom(deleteChatModalAtom)
  const { content: chat, onExitComplete } = useDeferredModalState(asked ?? undefined)
  const id = chat?.id
  const listed = useQuery({ ...childTasksOptions(id), select: titlesOf }).data ?? NO_TITLES
  // What is at stake can change between two openings, so the answer is neither treated as fresh
  // nor kept once unused. The empty id is only there for the type, as the query is disabled
  // without a chat.
  const lost = useQuery({
    ...rpcClient.workspace.chats.atStake.queryOptions({ input: { id: id ?? '' }, enabled: id !== undefined, gcTime: 0, staleTime: 0 }),
    select: toldEntries,
  }).data
  // Deleting the chat empties this list, so keep the old one until the dialog has closed.
  const [going, setGoing] = useState<readonly string[]>()
  const tasks = going ?? listed
  // Has to stay below the hooks, which must run in the same order on every render, with or without
  // a chat.
  if (!chat) return null
  const told = [atWorkElsewhere(chat.elsewhere), lost].filter(Boolean).join('\n')
  return (
    <DeleteWithProgressDialog
      alternative={
        chat.archived ? undefined : { label: 'Archive instead', onSelect: () => void setArchived(client, { id: chat.id }, true) }
      }
      content={told && <p className="whitespace-pre-line wrap-anywhere">{told}</p>}
      description={`It goes to the ${osConventions().trash}${tasks.length ? ' with its tasks:' : ', along with its own files.'}`}
      items={tasks.length ? fewNamed(tasks, 'and ') : undefined}
      onDelete={async (forGood, tell) => {
        // Must come before the call, because the listed tasks can already change while it is
        // running.
        setGoing(tasks)
        // If this call rejects, nothing below runs: the row and the tab stay as they are.
        const { staying } = await rpcClient.workspace.chats.trash.call({ id: chat.id, ...(forGood && { forGood }) })
        paintChatRow(client, chat.id, 'gone').landed(undefined)
        // Read from the store after the wait, so that it is the tab selected now and not the one
        // at the last render.
        const { selectedId, tabs } = store.get(appTabsAtom)
        const up = tabs.find((tab) => tab.id === selectedId)
        // Replaces the history entry, so that going back doesn't lead to the deleted chat.
        if (up && chatOfHref(up.pathname) === chat.id) strip.navigate(INBOX_HREF, { replace: true })
        if (staying.length) tell(<StayingFiles paths={staying} />)
      }}
      onExitComplete={() => {
        // Without this, the next chat would be shown with the tasks of this one.
        setGoing(undefined)
        onExitComplete()
      }}
      onOpenChange={(open) => !open && setAsked(null)}
      open={asked !== null}
      title={`Delete “${nameInNotice(chat.title)}”?`}
    />
  )
}

const StayingFiles = ({ paths }: { paths: readonly string[] }) => (
  <div className="grid gap-3">
    <p>
      {paths.length === 1 ? 'This couldn’t be moved and is still where it was:' : 'These couldn’t be moved and are still where they were:'}
    </p>
    <ul className="grid gap-1 rounded-xl bg-muted px-3 py-2 wrap-anywhere">
      {paths.map((path) => (
        <li key={path}>{path}</li>
      ))}
    </ul>
  </div>
)
