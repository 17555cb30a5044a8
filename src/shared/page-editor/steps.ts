import { ChangeSet, Text } from '@codemirror/state'
import { z } from 'zod'
import type { TextEdit } from '../text-edits.ts'

/** A change of a page's source that can be undone. */
export type Step = {
  /** 'words' changes no tags. */
  kind: 'words' | 'order'
  go: ChangeSet
  back: ChangeSet
  /** How many elements the step adds. Negative if it removes some. */
  added: number
}

// Treat the source as a single line with its original line breaks, so that positions match its characters.
const documentOf = (text: string) => Text.of([text])

export const changeSetOf = (text: string, edits: readonly TextEdit[]): ChangeSet =>
  ChangeSet.of(
    edits.map(({ from, insert, to }) => ({ from, to, insert: documentOf(insert) })),
    text.length,
  )
export const applyChanges = (text: string, changes: ChangeSet): string => changes.apply(documentOf(text)).toString()
export const inverted = (text: string, changes: ChangeSet): ChangeSet => changes.invert(documentOf(text))

/** Combines two consecutive steps into one. */
export const joined = (first: Step, second: Step): Step => ({
  kind: first.kind === 'order' ? 'order' : second.kind,
  go: first.go.compose(second.go),
  back: second.back.compose(first.back),
  added: first.added + second.added,
})
export const reversedStep = ({ added, back, go, kind }: Step): Step => ({ kind, go: back, back: go, added: -added })

export type Change = { from: number; to: number; newFrom: number; newTo: number; insert: string }
export function changeList(changes: ChangeSet): Change[] {
  const list: Change[] = []
  changes.iterChanges((from, to, newFrom, newTo, inserted) => list.push({ from, to, newFrom, newTo, insert: inserted.toString() }))
  return list
}

/** Whether two changes of the same text overlap or touch. */
export function isTouched(step: ChangeSet, theirs: ChangeSet): boolean {
  const places = changeList(theirs)
  return changeList(step).some(({ from, to }) => places.some((place) => place.from <= to && place.to >= from))
}

type Rebased = {
  steps: Step[]
  dropped: Step[]
  /** The change from the result of the old steps to that of the new ones. */
  changes: ChangeSet
}

/**
 * Adapts consecutive steps to a text that somebody else has changed. Leaves out steps that no longer `fit`, and adapts the later ones to
 * that.
 */
export function rebaseSteps(
  steps: readonly Step[],
  theirs: ChangeSet,
  fits: (step: Step, changes: { theirs: ChangeSet; all: ChangeSet }) => boolean,
): Rebased {
  const rebased: Rebased = { steps: [], dropped: [], changes: theirs }
  /** The other writer's changes alone, without the effects of dropped steps. */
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
