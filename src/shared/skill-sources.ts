/** Sources of skills with a rank of their own. The folders of other programs share the last rank. */
const RANKS: Readonly<Record<string, number>> = { workspace: 0, system: 1, tesselwick: 2 }
const OTHERS_RANK = 3

/**
 * Returns the rank of a source. If several sources have a skill of the same name, the lowest rank counts and is listed first. The person's
 * own workspace comes before all others.
 */
export const sourceRank = (source: string): number => RANKS[source] ?? OTHERS_RANK

/** The sources whose skills are part of the app. */
export const BUNDLED_SOURCES: ReadonlySet<string> = new Set(['system', 'tesselwick'])
