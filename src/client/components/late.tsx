import { useEffect, type ComponentType, type ReactNode } from 'react'
import { onDemand } from '../lib/on-demand.ts'

/** The window is at rest soon after its first picture; a busy one fetches its parts all the same. */
const FETCHED_WITHIN_MS = 1000

const parts: (() => void)[] = []

/**
 * A component whose module the window starts without. Where it stands in the first picture, its place is empty for the moment that it
 * takes to come, or has what stands for it.
 */
export function late<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  Waiting?: ComponentType,
): (props: Props) => ReactNode {
  const useModule = onDemand(async () => ({ Component: await load() }))
  fetchLate(useModule.fetch)
  return function Late(props) {
    const module = useModule(true)
    return module ? <module.Component {...props} /> : Waiting && <Waiting />
  }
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
