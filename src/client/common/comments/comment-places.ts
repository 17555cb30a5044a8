import { atom, useAtomValue } from 'jotai'
import { useMemo } from 'react'
import { z } from 'zod'
import { keptMembersAtom } from '../base/kept-state.ts'
import { QuotedWordsSchema } from './quoted-words.ts'
import { stagedAsksAtom } from './staged-comments.ts'

const PlaceSchema = QuotedWordsSchema.extend({ from: z.number(), to: z.number() })
/** The last position of an ask's mark in its editor's document, and the text that it marked. */
type CommentMarkPlace = z.infer<typeof PlaceSchema>

/** By the ask's id. The places outlive every editor, so that a reopened one can restore its marks. */
export const placedAtom = keptMembersAtom<ReadonlyMap<string, CommentMarkPlace>>({
  key: 'ask-places.v1',
  fileOf: () => 'layout',
  join: (members) =>
    new Map(
      Array.from(members).flatMap(([id, member]) => {
        const place = PlaceSchema.safeParse(member).data
        return place ? [[id, place] as const] : []
      }),
    ),
  split: (places) => places,
})

/** Whether all marked text has been deleted. */
export const isLost = ({ from, quote, to }: CommentMarkPlace): boolean => quote !== '' && from === to

export function useIsCommentLost(id: string): boolean {
  const lostAtom = useMemo(
    () =>
      atom((get) => {
        const place = get(placedAtom).get(id)
        return place ? isLost(place) : get(stagedAsksAtom).some((ask) => ask.id === id && ask.cells?.areGone)
      }),
    [id],
  )
  return useAtomValue(lostAtom)
}
