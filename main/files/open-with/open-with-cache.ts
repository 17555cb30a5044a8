import path from 'node:path'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { z } from 'zod'
import { mkdir, readFile, writeFile } from '../../base/files/own-data.ts'
import { SystemCandidateSchema, type SystemCandidate } from './system-candidate.ts'

/** How a file or folder opens outside the app. */
const FileOpenTargetSchema = z.object({
  /** The system's name for the program; null if it should not be shown. */
  appName: z.string().nullable(),
  /** The icon of the program, or of the kind of file. */
  iconUrl: z.string().nullable(),
  /** The program to use instead if the system would choose this app. */
  launchAppPath: z.string().nullable(),
  /** Whether the system opens it in a program whose name isn't shown. */
  opensUnnamed: z.boolean(),
})
export type FileOpenTarget = z.infer<typeof FileOpenTargetSchema>

const CACHE_VERSION = 1
/** The most entries of each kind. The newest are kept. */
const MOST = { targets: 300, candidates: 300, icons: 600 }
/** The person may have chosen another program since. An older answer is still shown while the system is asked again. */
const STALE_MS = 10 * 60 * 1000

type CachedValues = { targets: FileOpenTarget; candidates: SystemCandidate[]; icons: string | null }
export type CacheKind = keyof CachedValues
export type CachedValue<Kind extends CacheKind> = CachedValues[Kind]
type Entries<Value> = Record<string, { at: number; value: Value }>
type Kept = { [Kind in CacheKind]: Entries<CachedValues[Kind]> }

const entriesOf = <Schema extends z.ZodType>(value: Schema) => z.record(z.string(), z.object({ at: z.number(), value }))
const PersistedCacheSchema = z.object({
  version: z.literal(CACHE_VERSION),
  targets: entriesOf(FileOpenTargetSchema),
  candidates: entriesOf(z.array(SystemCandidateSchema)),
  icons: entriesOf(z.string().nullable()),
})

/** What the system said about its programs, kept between runs. */
type OpenWithCache = {
  read<Kind extends CacheKind>(kind: Kind, key: string): { value: CachedValue<Kind>; isStale: boolean } | undefined
  /** The values can be read at once. If they don't reach the disk, the next run asks again. */
  write<Kind extends CacheKind>(kind: Kind, values: Record<string, CachedValue<Kind>>): void
}

export async function openCache(file: string, now: () => number): Promise<OpenWithCache> {
  const kept = await readFromDisk(file)
  return {
    read<Kind extends CacheKind>(kind: Kind, key: string) {
      const entries: Entries<CachedValue<Kind>> = kept[kind]
      if (!Object.hasOwn(entries, key)) return undefined
      const { at, value } = entries[key]
      return { value, isStale: Math.abs(now() - at) >= STALE_MS }
    },
    write<Kind extends CacheKind>(kind: Kind, values: Record<string, CachedValue<Kind>>) {
      const entries: Entries<CachedValue<Kind>> = { ...kept[kind] }
      for (const [key, value] of Object.entries(values)) entries[key] = { at: now(), value }
      Object.assign(kept, { [kind]: trimToNewest(entries, MOST[kind]) })
      void save(file, kept)
    },
  }
}

async function readFromDisk(file: string): Promise<Kept> {
  try {
    return PersistedCacheSchema.parse(JSON.parse(await readFile(file, 'utf8')))
  } catch {
    // There is no file yet, or it is damaged or from another version.
    return { targets: {}, candidates: {}, icons: {} }
  }
}

function trimToNewest<Value>(entries: Entries<Value>, most: number): Entries<Value> {
  const all = Object.entries(entries)
  if (all.length <= most) return entries
  return Object.fromEntries(all.toSorted(([, one], [, other]) => other.at - one.at).slice(0, most))
}

const save = (file: string, kept: Kept): Promise<void> =>
  inTurn(file, async () => {
    await mkdir(path.dirname(file), { recursive: true })
    await writeFile(file, JSON.stringify({ version: CACHE_VERSION, ...kept }))
  }).catch(() => {})
