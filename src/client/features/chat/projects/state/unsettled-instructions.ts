import { z } from 'zod'
import { keptMembersAtom } from '../../../../common/base/kept-state.ts'

const UnsettledSchema = z.object({
  /** The instructions when the person began to write. */
  began: z.string(),
  /** What somebody else has made of them since. Missing if only the disk refused the person's. */
  theirs: z.string().optional(),
  /** What the person has written. */
  words: z.string(),
})
type Unsettled = z.infer<typeof UnsettledSchema>

/**
 * Instructions that couldn't be saved, by project. They are kept until the disk takes them, or until the person has chosen between them and
 * somebody else's, also over a restart.
 */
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
