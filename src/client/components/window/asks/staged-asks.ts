import { atom, useAtomValue, useStore } from 'jotai'
import { useMemo } from 'react'
import { z } from 'zod'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { keptMembersAtom } from '../../../lib/kept-state.ts'

/** The one composer whose next message an ask goes with. */
const AskDestinationSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('chat'), chatId: ChatIdSchema }),
  z.object({ kind: z.literal('draft'), draftId: z.string() }),
])
export type AskDestination = z.infer<typeof AskDestinationSchema>

const StagedAskSchema = z.object({
  id: z.string(),
  createdAt: z.number(),
  /** The file's path on this computer. */
  path: z.string(),
  /** Where in the file, in words. */
  target: z.string(),
  /** The file's own words there. */
  excerpt: z.string().optional(),
  /** What the person wants there; may be empty. */
  instruction: z.string(),
  /** Further lines about the place, sent with it. */
  context: z.string().optional(),
  /** Absent while the ask waits beside its file. */
  destination: AskDestinationSchema.optional(),
})
/** A place that the person marked in a file, with what they want there, until a message takes it along. */
export type StagedAsk = z.infer<typeof StagedAskSchema>
type NewAsk = Omit<StagedAsk, 'createdAt' | 'id'> & { id?: string }

/** In the order in which they were staged. All windows share them, and they outlive the app's end, as drafts do. */
export const stagedAsksAtom = keptMembersAtom<readonly StagedAsk[]>({
  key: 'staged-asks.v1',
  fileOf: () => 'layout',
  join: (members) =>
    Array.from(members.values())
      .flatMap((member) => StagedAskSchema.safeParse(member).data ?? [])
      .toSorted((one, other) => one.createdAt - other.createdAt),
  split: (asks) => new Map(asks.map((ask) => [ask.id, ask])),
})

/** On their way with a message: no other one takes them along, and no composer shows them. */
export const leavingAsksAtom = atom<ReadonlySet<string>>(new Set<string>())

export const isFor = ({ destination }: Pick<StagedAsk, 'destination'>, composer: AskDestination): boolean =>
  destination !== undefined && idOf(destination) === idOf(composer)
const idOf = (destination: AskDestination) => (destination.kind === 'chat' ? `chat ${destination.chatId}` : `draft ${destination.draftId}`)

/** Counts the asks of each file for itself, from 1. */
export function numbered<Ask>(asks: readonly Ask[], pathOf: (ask: Ask) => string): { ask: Ask; n: number }[] {
  const counts = new Map<string, number>()
  return asks.map((ask) => {
    const n = (counts.get(pathOf(ask)) ?? 0) + 1
    counts.set(pathOf(ask), n)
    return { ask, n }
  })
}

const MAX_EXCERPT_CHARS = 2000

/** What of the file's words goes along: the agent finds the place by them, and can read the rest. */
function clipExcerpt(excerpt: string): string {
  const text = excerpt.trimEnd()
  if (text.length <= MAX_EXCERPT_CHARS) return text
  return `${text.slice(0, MAX_EXCERPT_CHARS).replace(/[\uD800-\uDBFF]$/, '')}…`
}

/** Stages an ask and answers its id at once, so that the surface can tie its own mark to it. */
export function useStageAsk(): (ask: NewAsk) => string {
  const store = useStore()
  return useMemo(
    () => (ask) => {
      const id = ask.id ?? crypto.randomUUID()
      store.set(stagedAsksAtom, (asks) => [
        ...asks.filter((each) => each.id !== id),
        {
          ...ask,
          id,
          // The time is what orders them once they were kept.
          createdAt: Math.max(Date.now(), (asks.at(-1)?.createdAt ?? 0) + 1),
          ...(ask.excerpt !== undefined && { excerpt: clipExcerpt(ask.excerpt) }),
        },
      ])
      return id
    },
    [store],
  )
}

type StagedAskActions = {
  setInstruction: (id: string, instruction: string) => void
  moveTo: (ids: readonly string[], destination: AskDestination) => void
  /** A composer's asks wait beside their files again. */
  returnTo: (destination: AskDestination) => void
  remove: (ids: readonly string[]) => void
}

export function useStagedAskActions(): StagedAskActions {
  const store = useStore()
  return useMemo(() => {
    const change = (isMeant: (ask: StagedAsk) => boolean, next: (ask: StagedAsk) => StagedAsk) =>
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

/** What goes with the next message of a composer. */
export function useComposerAsks(destination: AskDestination): readonly StagedAsk[] {
  const asks = useAtomValue(stagedAsksAtom)
  const leaving = useAtomValue(leavingAsksAtom)
  const composer = idOf(destination)
  return useMemo(
    () => asks.filter((ask) => ask.destination && idOf(ask.destination) === composer && !leaving.has(ask.id)),
    [asks, composer, leaving],
  )
}

/** All asks about a file, wherever they wait. */
export function useFileAsks(path: string): readonly StagedAsk[] {
  const asks = useAtomValue(stagedAsksAtom)
  return useMemo(() => asks.filter((ask) => ask.path === path), [asks, path])
}
