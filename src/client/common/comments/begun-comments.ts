import { atom, useAtomValue, useStore } from 'jotai'
import { useMemo } from 'react'
import { z } from 'zod'
import { BEGUN_COMMENTS_KEY } from '../../../shared/kept-files.ts'
import { keptMembersAtom } from '../base/kept-state.ts'

const BegunCommentSchema = z.object({
  id: z.string(),
  at: z.number(),
  path: z.string(),
  /** The place in the file, in words. */
  target: z.string(),
  excerpt: z.string().optional(),
  /** What the person has written so far. */
  instruction: z.string(),
})
/** A comment that the person has begun to write. No message includes it before it is added. */
export type BegunComment = z.infer<typeof BegunCommentSchema>

/** They are kept like added comments: all windows share them, and they survive a restart. */
const begunCommentsAtom = keptMembersAtom<readonly BegunComment[]>({
  key: BEGUN_COMMENTS_KEY,
  fileOf: () => 'layout',
  join: (members) =>
    Array.from(members.values())
      .flatMap((member) => BegunCommentSchema.safeParse(member).data ?? [])
      .toSorted((one, other) => one.at - other.at),
  split: (comments) => new Map(comments.map((comment) => [comment.id, comment])),
})

/** The ids of those whose card is open in this window. */
export const openCommentsAtom = atom<ReadonlySet<string>>(new Set<string>())

/** A file's begun comments that no card shows. */
export function useLeftComments(path: string): readonly BegunComment[] {
  const begun = useAtomValue(begunCommentsAtom)
  const open = useAtomValue(openCommentsAtom)
  return useMemo(() => begun.filter((comment) => comment.path === path && !open.has(comment.id)), [begun, open, path])
}

type BegunCommentActions = {
  /** What the person has begun to write about a place. */
  at: (path: string, target: string) => BegunComment | undefined
  /** Keeps what is written so far. A comment without words isn't kept. */
  keep: (comment: Omit<BegunComment, 'at'>) => void
  drop: (id: string) => void
}

export function useBegunComments(): BegunCommentActions {
  const store = useStore()
  return useMemo(() => {
    const drop = (id: string) =>
      store.set(begunCommentsAtom, (all) => (all.some((each) => each.id === id) ? all.filter((each) => each.id !== id) : all))
    return {
      at: (path, target) => store.get(begunCommentsAtom).findLast((each) => each.path === path && each.target === target),
      keep(comment) {
        if (!comment.instruction.trim()) return drop(comment.id)
        store.set(begunCommentsAtom, (all) => {
          const before = all.find(({ id }) => id === comment.id)
          return [...all.filter((each) => each !== before), { ...before, ...comment, at: before?.at ?? Date.now() }]
        })
      },
      drop,
    }
  }, [store])
}
