import { lstatSync } from 'node:fs'
import { idIn } from '../../shell/changes/originals.ts'
import type { StepBack } from '../noted-versions.ts'
import type { Spot } from '../places/spots.ts'
import type { ReplyNotes } from './notes-of-chat.ts'
import { pathBy, type Step, type Thing } from './picture.ts'
import type { Back } from './what-goes-back.ts'

/**
 * What is left to undo of all replies once one of them has been undone, by where everything is then. What later replies had done to its things
 * is undone with it.
 */
export function leftToUndo(
  replies: readonly ReplyNotes[],
  steps: readonly (readonly Step[])[],
  undone: number,
  done: readonly Back[],
): ReplyNotes[] {
  const backs = new Map(done.flatMap((back) => (back.thing ? [[back.thing, back]] : [])))
  const units = new Set(done.flatMap(({ unit }) => unit?.real ?? []))
  const backOf = ({ reply, thing }: Step) => (reply >= undone ? backs.get(thing) : undefined)
  /** Not if the thing has gone back to where this step, or an earlier one, had found it. */
  const isMoved = (step: Step) => {
    const spot = backs.get(step.thing)?.spot
    return step.isMoved && (!spot || step.thing.steps.indexOf(step) > step.thing.steps.findIndex(({ from }) => from === spot))
  }
  const spotAfter =
    (reply: number) =>
    (thing: Thing): Spot<Thing> | undefined => {
      const next = thing.steps.findLast((step) => step.reply > reply && isMoved(step))
      return next ? next.from : (backs.get(thing)?.spot ?? thing.now)
    }

  const renewed = new Map<string, string>()
  for (const { file, thing, to, was } of done) {
    const is = to === null ? undefined : lstatSync(to ?? file, { bigint: true, throwIfNoEntry: false })
    for (const id of [thing?.id, was?.id]) if (id !== undefined && is) renewed.set(id, idIn(is))
  }
  const idNow = (id: string | undefined) => id && { id: renewed.get(id) ?? id }

  const rowNow = (step: Step): StepBack[] => {
    const { isFollowed, reply, row, thing } = step
    const back = backOf(step)
    if (back && (back.to === null || back.isGone)) return []
    const at = row.at === undefined ? undefined : pathBy(thing, spotAfter(reply))
    const to = row.to === undefined ? undefined : pathBy(thing, spotAfter(reply - 1))
    // What others have written in since isn't as before. It is told of, and goes back once it can.
    const isContentBack = back && !back.content?.isPart && (back.content || back.mode !== undefined || row.isRemoved)
    const was = isContentBack ? undefined : row.was
    if (at === to && !was) return []
    const { isRemoved, ...others } = row
    return [
      {
        ...others,
        at,
        to,
        was: was && { ...was, ...idNow(was.id) },
        ...idNow(row.id),
        ...(isRemoved && !back && { isRemoved }),
        leftAt: row.leftAt ?? (isFollowed ? row.at : undefined),
        left: row.left && { ...row.left, ...idNow(row.left.id) },
        ...(isContentBack && { before: undefined }),
      },
    ]
  }
  return replies.map((each, index) => {
    const own = { steps: steps[index].flatMap(rowNow), units: each.units.filter(({ real }) => index < undone || !units.has(real)) }
    const isEmptied = !own.steps.length && !own.units.length && each.steps.length + each.units.length > 0
    return { ...each, ...own, at: Date.now(), isUndone: each.isUndone || index === undone || isEmptied }
  })
}
