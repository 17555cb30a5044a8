import { z } from 'zod'
import type { DraftContext } from '../../../../shared/drafts.ts'
import { keptMembersAtom } from '../../../common/base/kept-state.ts'
import { lineKeyOf } from '../draft-context/context-lines.ts'

const PutInSchema = z.object({ /** Identify what the draft is about. */ keys: z.array(z.string()).readonly(), words: z.string() })
type PutIn = z.infer<typeof PutInSchema>

export const putInOf = (context: readonly DraftContext[], words: string): PutIn => ({ keys: context.map(lineKeyOf), words: words.trim() })

/** What "Ask" put into each draft. A draft that contains nothing else can be deleted. */
export const putInByCommentAtom = keptMembersAtom<Readonly<Record<string, PutIn>>>({
  key: 'put-in-by-ask.v1',
  fileOf: () => 'layout',
  join: (members) =>
    Object.fromEntries(
      members.entries().flatMap(([draftId, kept]) => {
        const putIn = PutInSchema.safeParse(kept).data
        return putIn ? [[draftId, putIn]] : []
      }),
    ),
  split: (drafts) => new Map(Object.entries(drafts)),
})
