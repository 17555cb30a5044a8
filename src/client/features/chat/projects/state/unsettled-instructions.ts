import { z } from 'zod'
import { keptMembersAtom } from '../../../../common/base/kept-state.ts'

const UnsettledSchema = z.object({
  /** The instructions when the person began to write. */
  began: z.string(),
  /** What somebody else has made of them since. */
  theirs: z.string(),
  /** What the person has written. */
  words: z.string(),
})
type Unsettled = z.infer<typeof UnsettledSchema>

/** Instructions that conflict with somebody else's change, by project. They are kept until the person has chosen, also over a restart. */
export const unsettledInstructionsAtom = keptMembersAtom<Readonly<Partial<Record<string, Unsettled>>>>({
  key: 'unsettled-instructions.v1',
  fileOf: () => 'layout',
  join: (members) =>
    Object.fromEntries(
      members.entries().flatMap(([projectId, kept]) => {
        const { data } = UnsettledSchema.safeParse(kept)
        return data ? [[projectId, data]] : []
      }),
    ),
  split: (projects) => new Map(Object.entries(projects)),
})
