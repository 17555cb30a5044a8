import { useCallback, useMemo, useSyncExternalStore } from 'react'
import type { PluggableList } from 'unified'

/** The heavy parts of the renderer, which come with the first text that needs them and stay for the window's life. */
type StageName = 'html' | 'math'
type Stages = { html: { tree: PluggableList }; math: { syntax: PluggableList; tree: PluggableList } }
export type LoadedStages = Partial<Stages>

const LOADERS: { [Name in StageName]: () => Promise<Stages[Name]> } = {
  html: async () => (await import('./html-stage.ts')).htmlStage,
  math: async () => (await import('./math-stage.ts')).mathStage,
}

let loaded: LoadedStages = {}
const loading = new Map<StageName, Promise<void>>()
const listeners = new Set<() => void>()

export const loadedStages = (): LoadedStages => loaded

/** Settles once the stage is there. A failed load is tried again by the next text that asks. */
export function loadStage(name: StageName): Promise<void> {
  const under = loading.get(name)
  if (under) return under
  const load = LOADERS[name]().then(
    (stage) => {
      loaded = { ...loaded, [name]: stage }
      for (const listener of listeners) listener()
    },
    () => void loading.delete(name),
  )
  loading.set(name, load)
  return load
}

/** Which stages a source calls for. Without them its markup is left out and its formulas stand as they were written. */
function stagesFor(source: string): StageName[] {
  return [...(/<[a-z/!?]/i.test(source) ? (['html'] as const) : []), ...(source.includes('$$') ? (['math'] as const) : [])]
}

/** The stages that a source needs, as far as they have come; it is drawn again when one arrives. */
export function useStages(source: string): LoadedStages {
  const needed = stagesFor(source).join()
  const subscribe = useCallback(
    (changed: () => void) => {
      const missing = needed.split(',').filter((name): name is StageName => name !== '' && !(name in loaded))
      if (!missing.length) return () => {}
      listeners.add(changed)
      for (const name of missing) void loadStage(name)
      return () => listeners.delete(changed)
    },
    [needed],
  )
  const html = useSyncExternalStore(subscribe, () => (needed.includes('html') ? loaded.html : undefined))
  const math = useSyncExternalStore(subscribe, () => (needed.includes('math') ? loaded.math : undefined))
  return useMemo(() => ({ ...(html && { html }), ...(math && { math }) }), [html, math])
}
