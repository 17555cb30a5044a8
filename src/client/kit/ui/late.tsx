import { useEffect, type ComponentType, type ReactNode } from 'react'
import { onDemand } from '../tools/on-demand.ts'

/** The window is usually idle soon after its first paint. If it stays busy, the modules are loaded after this long anyway. */
const FETCHED_WITHIN_MS = 1000

const parts: (() => void)[] = []

/** Returns a component whose module is loaded when it is first rendered. Until then, its place is empty or shows a placeholder. */
export function whenDrawn<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  Waiting?: ComponentType,
): ((props: Props) => ReactNode) & { fetch: () => void } {
  const useModule = onDemand(async () => ({ Component: await load() }))
  function Late(props: Props) {
    const module = useModule(true)
    return module ? <module.Component {...props} /> : Waiting && <Waiting />
  }
  return Object.assign(Late, { fetch: useModule.fetch })
}

/**
 * Returns a component that every window needs sooner or later. Its module is loaded soon after the first paint. If the component is part of
 * that first paint, its place is empty for a moment.
 */
export function late<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  Waiting?: ComponentType,
): (props: Props) => ReactNode {
  const Part = whenDrawn(load, Waiting)
  fetchLate(Part.fetch)
  return Part
}

/** Runs a function when the late modules are loaded. */
export const fetchLate = (fetch: () => void) => void parts.push(fetch)

/** Loads all late modules once the window has been painted, so that whatever opens on a click is ready by then. */
export function useLateParts(): void {
  useEffect(() => {
    const asked = requestIdleCallback(() => parts.forEach((fetch) => fetch()), { timeout: FETCHED_WITHIN_MS })
    return () => cancelIdleCallback(asked)
  }, [])
}
