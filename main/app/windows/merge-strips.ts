import { isDeepStrictEqual } from 'node:util'
import type { TabsModel } from '../../../src/shared/kept-tabs.ts'

/** What a window keeps of its tabs and of what floats over them. */
type KeptStrip = { model: TabsModel; floats: unknown }

/** The front window's strip with everything of the others behind it; the tab that is up stays up. */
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

/** Two windows' floating composers, those of the first before the second's. What both hold stands once. */
export function mergeFloats(one: unknown, other: unknown): unknown {
  if (!Array.isArray(one) || !Array.isArray(other)) return Array.isArray(other) ? other : one
  return [...one, ...other.filter((float) => !one.some((held) => isDeepStrictEqual(held, float)))]
}
