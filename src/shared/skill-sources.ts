/** The places of skills that have a rank of their own; other programs' folders share the last. */
const RANKS: Readonly<Record<string, number>> = { workspace: 0, system: 1, tesselwick: 2 }
const OTHERS_RANK = 3

/** Which source keeps a name that several use, and stands first: the lowest. The person's own workspace comes before everything. */
export const sourceRank = (source: string): number => RANKS[source] ?? OTHERS_RANK

/** The sources whose skills ship with the app. */
export const BUNDLED_SOURCES: ReadonlySet<string> = new Set(['system', 'tesselwick'])
