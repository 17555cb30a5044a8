import type { AppRouter } from '../routers/create-router.ts'

/** The routers of the strip tabs, by tab id. They are kept only here, for the window's bar and commands to read. */
const routers = new Map<string, AppRouter>()

export const getTabRouter = (id: string): AppRouter | undefined => routers.get(id)
export const setTabRouter = (id: string, router: AppRouter): void => void routers.set(id, router)
/** The live map, which is the same object at every call. */
export const getTabRouters = (): ReadonlyMap<string, AppRouter> => routers

export function pruneTabRouters(kept: Iterable<string>): void {
  const ids = new Set(kept)
  for (const id of Array.from(routers.keys())) if (!ids.has(id)) routers.delete(id)
}
