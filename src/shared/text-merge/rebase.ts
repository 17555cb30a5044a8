import type { ChangeSet } from '@codemirror/state'

type Rebased = {
  /** How many of the other writer's changes meet the person's own, also at their very end. */
  overlaps: number
  /** Their changes to the document on screen. */
  theirsOnScreen: ChangeSet
  /** The person's unsaved edits, on the text that is on disk now. */
  unsaved: ChangeSet
}

/** Joins two ways on from one text. What both insert at one place stands one after the other, the person's first. */
export function rebase(theirs: ChangeSet, ours: ChangeSet): Rebased {
  const edited: [number, number][] = []
  ours.iterChangedRanges((from, to) => edited.push([from, to]))
  let overlaps = 0
  theirs.iterChangedRanges((from, to) => {
    if (edited.some(([start, end]) => from <= end && to >= start)) overlaps++
  })
  return { overlaps, theirsOnScreen: theirs.map(ours), unsaved: ours.map(theirs, true) }
}
