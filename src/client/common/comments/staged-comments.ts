import { atom, useAtomValue, useStore } from 'jotai'
import { useMemo } from 'react'
import { z } from 'zod'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { STAGED_ASKS_KEY } from '../../../shared/kept-files.ts'
import { keptMembersAtom } from '../base/kept-state.ts'
import { CommentedCellsSchema } from './commented-cells.ts'
import { QuotedWordsSchema } from './quoted-words.ts'

/** The composer whose next message will include the ask. */
const CommentDestinationSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('chat'), chatId: ChatIdSchema }),
  z.object({ kind: z.literal('draft'), draftId: z.string() }),
])
export type CommentDestination = z.infer<typeof CommentDestinationSchema>

const StagedCommentSchema = z.object({
  id: z.string(),
  createdAt: z.number(),
  /** The file's path on this computer. */
  path: z.string(),
  /** The place in the file, in words. */
  target: z.string(),
  /** The file's text at that place. */
  excerpt: z.string().optional(),
  /** What the person wants there. May be empty. */
  instruction: z.string(),
  /** The lines of the file, by which the place is found while no editor has it open. Missing for text that was never saved. */
  lines: QuotedWordsSchema.optional(),
  /** The same for cells of a table. */
  cells: CommentedCellsSchema.optional(),
  /** Further lines about the place, which are sent with the ask. */
  context: z.string().optional(),
  /** Missing while the ask is waiting beside its file. */
  destination: CommentDestinationSchema.optional(),
})
/** A place that the person marked in a file, with what they want there. It is kept until a message includes it. */
export type StagedComment = z.infer<typeof StagedCommentSchema>
type NewComment = Omit<StagedComment, 'createdAt' | 'id'> & { id?: string }

/** In the order in which they were staged. All windows share them, and they survive a restart, like drafts. */
export const stagedAsksAtom = keptMembersAtom<readonly StagedComment[]>({
  key: STAGED_ASKS_KEY,
  fileOf: () => 'layout',
  join: (members) =>
    Array.from(members.values())
      .flatMap((member) => StagedCommentSchema.safeParse(member).data ?? [])
      .toSorted((one, other) => one.createdAt - other.createdAt),
  split: (asks) => new Map(asks.map((ask) => [ask.id, ask])),
})

/** The ids of asks that are being sent. No other message may include them, and no composer shows them. */
export const leavingCommentsAtom = atom<ReadonlySet<string>>(new Set<string>())

export const isFor = ({ destination }: Pick<StagedComment, 'destination'>, composer: CommentDestination): boolean =>
  destination !== undefined && idOf(destination) === idOf(composer)
const idOf = (destination: CommentDestination) =>
  destination.kind === 'chat' ? `chat ${destination.chatId}` : `draft ${destination.draftId}`

/** Numbers the asks of each file separately, from 1. */
export function numbered<Ask>(asks: readonly Ask[], pathOf: (ask: Ask) => string): { ask: Ask; n: number }[] {
  const counts = new Map<string, number>()
  return asks.map((ask) => {
    const n = (counts.get(pathOf(ask)) ?? 0) + 1
    counts.set(pathOf(ask), n)
    return { ask, n }
  })
}

const MAX_EXCERPT_CHARS = 2000

/** Shortens an excerpt. The agent only needs it to find the place, and can read the rest itself. */
export function clipExcerpt(excerpt: string): string {
  const text = excerpt.trimEnd()
  if (text.length <= MAX_EXCERPT_CHARS) return text
  return `${text.slice(0, MAX_EXCERPT_CHARS).replace(/[\uD800-\uDBFF]$/, '')}…`
}

/** Returns a function that stages an ask. It returns the new id at once, so that the surface can link its own mark to it. */
export function useStageAsk(): (ask: NewComment) => string {
  const store = useStore()
  return useMemo(
    () => (ask) => {
      const id = ask.id ?? crypto.randomUUID()
      store.set(stagedAsksAtom, (asks) => [
        ...asks.filter((each) => each.id !== id),
        {
          ...ask,
          id,
          // Saved asks are sorted by this time, so it must always increase.
          createdAt: Math.max(Date.now(), (asks.at(-1)?.createdAt ?? 0) + 1),
          ...(ask.excerpt !== undefined && { excerpt: clipExcerpt(ask.excerpt) }),
        },
      ])
      return id
    },
    [store],
  )
}

type StagedCommentActions = {
  setInstruction: (id: string, instruction: string) => void
  moveTo: (ids: readonly string[], destination: CommentDestination) => void
  /** Moves a composer's asks back beside their files. */
  returnTo: (destination: CommentDestination) => void
  remove: (ids: readonly string[]) => void
}

export function useStagedAskActions(): StagedCommentActions {
  const store = useStore()
  return useMemo(() => {
    const change = (isMeant: (ask: StagedComment) => boolean, next: (ask: StagedComment) => StagedComment) =>
      store.set(stagedAsksAtom, (asks) => (asks.some(isMeant) ? asks.map((ask) => (isMeant(ask) ? next(ask) : ask)) : asks))
    return {
      setInstruction: (id, instruction) =>
        change(
          (ask) => ask.id === id,
          (ask) => ({ ...ask, instruction }),
        ),
      moveTo: (ids, destination) =>
        change(
          ({ id }) => ids.includes(id),
          (ask) => ({ ...ask, destination }),
        ),
      returnTo: (destination) =>
        change(
          (ask) => isFor(ask, destination),
          ({ destination: _left, ...ask }) => ask,
        ),
      remove: (ids) => store.set(stagedAsksAtom, (asks) => asks.filter(({ id }) => !ids.includes(id))),
    }
  }, [store])
}

/** The asks that will be sent with a composer's next message. */
export function useComposerAsks(destination: CommentDestination): readonly StagedComment[] {
  const asks = useAtomValue(stagedAsksAtom)
  const leaving = useAtomValue(leavingCommentsAtom)
  const composer = idOf(destination)
  return useMemo(
    () => asks.filter((ask) => ask.destination && idOf(ask.destination) === composer && !leaving.has(ask.id)),
    [asks, composer, leaving],
  )
}

/** All asks about a file, wherever they are waiting. */
export function useFileAsks(path: string): readonly StagedComment[] {
  const asks = useAtomValue(stagedAsksAtom)
  return useMemo(() => asks.filter((ask) => ask.path === path), [asks, path])
}
