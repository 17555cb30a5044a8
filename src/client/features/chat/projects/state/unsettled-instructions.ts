import type { QueryClient } from '@tanstack/react-query'
import type { createStore } from 'jotai'
import { z } from 'zod'
import { keptMembersAtom } from '../../../../common/base/kept-state.ts'
import { instructionsInstead, updateProject } from './project-actions.ts'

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

type Given = {
  client: QueryClient
  store: ReturnType<typeof createStore>
  projectId: string
  /** The instructions when the person began to write. */
  was: string
  now: string
}

/**
 * Saves a project's instructions, and keeps them here if that fails. Returns what somebody else has made of them, if the person has to choose.
 */
export async function saveInstructions({ client, now, projectId, store, was }: Given): Promise<string | undefined> {
  const keep = (unsettled?: Unsettled) =>
    store.set(unsettledInstructionsAtom, ({ [projectId]: _before, ...others }) =>
      unsettled ? { ...others, [projectId]: unsettled } : others,
    )
  try {
    await updateProject(client, { id: projectId, instructions: { now, was } })
    keep()
    return undefined
  } catch (error) {
    const theirs = instructionsInstead(error)
    keep({ began: was, words: now, ...(theirs !== undefined && { theirs }) })
    if (theirs === undefined) throw error
    return theirs
  }
}
