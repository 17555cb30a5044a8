import { ChangeSet, Text } from '@codemirror/state'
import { z } from 'zod'
import type { TextEdit } from '../text-edits.ts'

/** One change of a page's source, and its way back. */
export type Step = {
  /** Words leave every tag as it is. */
  kind: 'words' | 'order'
  go: ChangeSet
  back: ChangeSet
  /** How many elements it adds, or takes away. */
  added: number
}

// The source is kept as one text with its line breaks as they are: places count its own characters.
const documentOf = (text: string) => Text.of([text])

export const changesOf = (text: string, edits: readonly TextEdit[]): ChangeSet =>
  ChangeSet.of(
    edits.map(({ from, insert, to }) => ({ from, to, insert: documentOf(insert) })),
    text.length,
  )
export const applyChanges = (text: string, changes: ChangeSet): string => changes.apply(documentOf(text)).toString()
export const inverted = (text: string, changes: ChangeSet): ChangeSet => changes.invert(documentOf(text))

/** One step in the place of two that follow each other. */
export const joined = (first: Step, second: Step): Step => ({
  kind: first.kind === 'order' ? 'order' : second.kind,
  go: first.go.compose(second.go),
  back: second.back.compose(first.back),
  added: first.added + second.added,
})
export const turned = ({ added, back, go, kind }: Step): Step => ({ kind, go: back, back: go, added: -added })

export type Change = { from: number; to: number; newFrom: number; newTo: number; insert: string }
export function changeList(changes: ChangeSet): Change[] {
  const list: Change[] = []
  changes.iterChanges((from, to, newFrom, newTo, inserted) => list.push({ from, to, newFrom, newTo, insert: inserted.toString() }))
  return list
}

/** Whether two changes of one text meet, also at their very ends. */
export function isTouched(step: ChangeSet, theirs: ChangeSet): boolean {
  const places = changeList(theirs)
  return changeList(step).some(({ from, to }) => places.some((place) => place.from <= to && place.to >= from))
}

type Rebased = {
  steps: Step[]
  dropped: Step[]
  /** From where the old steps led to where the new ones do. */
  changes: ChangeSet
}

/**
 * Carries steps, each of which goes on from the one before, over to a text that somebody else has changed. One that no longer `fits` is
 * left out; those after it do without it.
 */
export function rebaseSteps(
  steps: readonly Step[],
  theirs: ChangeSet,
  fits: (step: Step, changes: { theirs: ChangeSet; all: ChangeSet }) => boolean,
): Rebased {
  const rebased: Rebased = { steps: [], dropped: [], changes: theirs }
  /** Theirs alone, without what a dropped step leaves behind. */
  let own = theirs
  for (const step of steps) {
    const { changes } = rebased
    if (fits(step, { theirs: own, all: changes })) {
      const next = changes.map(step.go)
      rebased.steps.push({ ...step, go: step.go.map(changes, true), back: step.back.map(next, true) })
      rebased.changes = next
    } else {
      rebased.dropped.push(step)
      rebased.changes = step.back.compose(changes)
    }
    own = own.map(step.go)
  }
  return rebased
}

const ChangesSchema = z.unknown().transform((json, context) => {
  try {
    return ChangeSet.fromJSON(json)
  } catch {
    context.addIssue('No changes of a text')
    return z.NEVER
  }
})
export const StepSchema = z.object({ kind: z.enum(['words', 'order']), go: ChangesSchema, back: ChangesSchema, added: z.number() })
