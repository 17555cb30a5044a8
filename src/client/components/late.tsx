import { useEffect, type ComponentType, type ReactNode } from 'react'
import { onDemand } from '../lib/on-demand.ts'

/** The window is at rest soon after its first picture; a busy one fetches its parts all the same. */
const FETCHED_WITHIN_MS = 1000

const parts: (() => void)[] = []

/**
 * A component whose module is fetched when it is first drawn. Until it comes, its place is empty or has what stands for it.
 */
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
 * One that every window comes to need: its module is there soon after the first picture. Where it stands in that picture, its place is
 * empty for a moment.
 */
export function late<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  Waiting?: ComponentType,
): (props: Props) => ReactNode {
  const Part = whenDrawn(load, Waiting)
  fetchLate(Part.fetch)
  return Part
}

/** Has something fetched with the late parts. */
export const fetchLate = (fetch: () => void) => void parts.push(fetch)

/** Fetches all late parts once the window has been drawn, so that those which open at a press are there by then. */
export function useLateParts(): void {
  useEffect(() => {
    const asked = requestIdleCallback(() => parts.forEach((fetch) => fetch()), { timeout: FETCHED_WITHIN_MS })
    return () => cancelIdleCallback(asked)
  }, [])
}
