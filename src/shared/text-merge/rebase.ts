import type { ChangeSet } from '@codemirror/state'

type Rebased = {
  /** How many of the other writer's changes overlap or touch the person's own. */
  overlaps: number
  /** The other writer's changes, applied to the document on screen. */
  theirsOnScreen: ChangeSet
  /** The person's unsaved edits, applied to the text that is on disk now. */
  unsaved: ChangeSet
}

/** Merges two sets of changes to the same text. If both insert at the same position, the person's text comes first. */
export function rebase(theirs: ChangeSet, ours: ChangeSet): Rebased {
  const edited: [number, number][] = []
  ours.iterChangedRanges((from, to) => edited.push([from, to]))
  let overlaps = 0
  theirs.iterChangedRanges((from, to) => {
    if (edited.some(([start, end]) => from <= end && to >= start)) overlaps++
  })
  return { overlaps, theirsOnScreen: theirs.map(ours), unsaved: ours.map(theirs, true) }
}
