/** The previews of the gallery that stay alive, so that a step back shows one at once. */
export type PreviewPool = {
  /** Grows with each admission. */
  clock: number
  /** In the order in which they were admitted. */
  paths: readonly string[]
  shownAt: Readonly<Record<string, number>>
}
export const NO_PREVIEWS: PreviewPool = { clock: 0, paths: [], shownAt: {} }

/** The pool once a path is shown; the one shown longest ago gives way. Always a new value, so that its holder draws. */
export function admitPreview(pool: PreviewPool, path: string, size: number): PreviewPool {
  const clock = pool.clock + 1
  const shownAt: Record<string, number> = { ...pool.shownAt, [path]: clock }
  const paths = pool.paths.includes(path) ? pool.paths : [...pool.paths, path]
  if (paths.length <= size) return { clock, paths, shownAt }
  const oldest = paths.reduce((one, other) => ((shownAt[other] ?? 0) < (shownAt[one] ?? 0) ? other : one))
  delete shownAt[oldest]
  return { clock, paths: paths.filter((one) => one !== oldest), shownAt }
}
