import { useCallback, useMemo, useSyncExternalStore } from 'react'
import type { PluggableList } from 'unified'
import { fetchLate } from '../../../kit/ui/late.tsx'

/** The large parts of the renderer. They are loaded with the first text that needs them, and stay loaded. */
type StageName = 'arriving' | 'html' | 'math'
type Stages = {
  arriving: { mended: (source: string) => string }
  html: { tree: PluggableList }
  math: { syntax: PluggableList; tree: PluggableList }
}
export type LoadedStages = Partial<Stages>

const LOADERS: { [Name in StageName]: () => Promise<Stages[Name]> } = {
  arriving: async () => (await import('./arriving-stage.ts')).arrivingStage,
  html: async () => (await import('./html-stage.ts')).htmlStage,
  math: async () => (await import('./math-stage.ts')).mathStage,
}

let loaded: LoadedStages = {}
const loading = new Map<StageName, Promise<void>>()
const listeners = new Set<() => void>()

export const loadedStages = (): LoadedStages => loaded

/** Resolves once the stage has loaded. After an error, the next text that needs it tries again. */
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

// Every window draws an arriving text sooner or later.
fetchLate(() => void loadStage('arriving'))

/** The stages that a source needs. Until they have loaded, its HTML is left out and its formulas are shown as written. */
function stagesFor(source: string, isArriving: boolean): StageName[] {
  return [
    ...(isArriving ? (['arriving'] as const) : []),
    ...(/<[a-z/!?]/i.test(source) ? (['html'] as const) : []),
    ...(source.includes('$$') ? (['math'] as const) : []),
  ]
}

/** The stages that a source needs, as far as they have loaded. Renders again when another one has. */
export function useStages(source: string, isArriving = false): LoadedStages {
  const needed = stagesFor(source, isArriving).join()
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
  const arriving = useSyncExternalStore(subscribe, () => (needed.includes('arriving') ? loaded.arriving : undefined))
  const html = useSyncExternalStore(subscribe, () => (needed.includes('html') ? loaded.html : undefined))
  const math = useSyncExternalStore(subscribe, () => (needed.includes('math') ? loaded.math : undefined))
  return useMemo(() => ({ ...(arriving && { arriving }), ...(html && { html }), ...(math && { math }) }), [arriving, html, math])
}
