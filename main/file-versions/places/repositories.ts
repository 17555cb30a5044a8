/*
 * Splits a turn's steps in two: those inside a `.git` folder that exists and that no step lists as
 * made are grouped by that folder's present path, and the rest come back unchanged in `others`.
 */
import type { StepBack } from '../noted-versions.ts'
import { carried, movesFrom } from './carried.ts'
import { statsAt } from './on-disk.ts'

/**
 * Stops at the outermost `.git` and needs something after it: `/r/.git/modules/m/.git/x` gives
 * `/r/.git`, while `/r/.git` itself doesn't match.
 */
const REPOSITORY = /^(.*?[\\/]\.git)[\\/]/

/** Tells what a turn has changed in repositories that were there before, by where these are now. They are undone as a whole or not at all. */
export function repositoriesIn(steps: readonly StepBack[]): { others: StepBack[]; repositories: Map<string, StepBack[]> } {
  const after = movesFrom(
    steps.flatMap(({ at, isRemoved, to }) => (at !== undefined && to !== undefined && !isRemoved ? [{ from: to, to: at }] : [])),
  )
  const made = new Set(steps.flatMap(({ at, to }) => (to === undefined ? [at] : [])))
  const known = new Map<string, string | undefined>()
  const isThere = (place: string) => statsAt(place)?.isDirectory() ?? false
  const repositories = new Map<string, StepBack[]>()
  const others = steps.filter((step) => {
    const [, found] = REPOSITORY.exec(step.to ?? step.at ?? '') ?? []
    if (found === undefined) return true
    const now = known.getOrInsertComputed(found, () => {
      const place = step.to === undefined ? found : carried(found, after)
      return !made.has(place) && isThere(place) ? place : undefined
    })
    if (now === undefined) return true
    // With `/a` moved to `/b`, a `to` of `/a/.git/HEAD` becomes `/b/.git/HEAD`.
    const inside = step.to === undefined ? step : { ...step, to: now + step.to.slice(found.length) }
    repositories.getOrInsertComputed(now, () => []).push(inside)
    return false
  })
  return { others, repositories }
}
