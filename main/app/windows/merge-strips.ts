import { isDeepStrictEqual } from 'node:util'
import type { TabsModel } from '../../../src/shared/kept-tabs.ts'

/** The tabs that a window keeps, and its floating composers. */
type KeptStrip = { model: TabsModel; floats: unknown }

/** Appends everything of the other windows to the front window's strip. Its selected tab stays selected. */
export function mergeStrips(front: KeptStrip, others: readonly KeptStrip[]): KeptStrip {
  const all = [front, ...others]
  return {
    model: {
      tabs: all.flatMap(({ model }) => model.tabs),
      selectedId: front.model.selectedId,
      recentlyClosed: all.flatMap(({ model }) => model.recentlyClosed),
    },
    floats: all.map(({ floats }) => floats).reduce(mergeFloats),
  }
}

/** Joins two windows' floating composers, the first window's first. Composers that both have appear once. */
export function mergeFloats(one: unknown, other: unknown): unknown {
  if (!Array.isArray(one) || !Array.isArray(other)) return Array.isArray(other) ? other : one
  return [...one, ...other.filter((float) => !one.some((held) => isDeepStrictEqual(held, float)))]
}
