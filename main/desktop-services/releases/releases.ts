/*
 * Fetches the list of releases, drops unreadable entries, sorts the rest and holds the last good
 * answer in memory. `list` asks the server again unless a request is already running, and sends
 * the held ETag so that an unchanged list needn't be sent. `notesFor` searches the held list first
 * and asks only if the version isn't there. A failed read throws and leaves the held list as it
 * was.
 */
import { isNewer } from '@tesselwick/shared/version-order.ts'
import { z } from 'zod'
import type { Release } from '../../../src/shared/updates.ts'
import { readText } from '../../base/files/read-text.ts'

const ANSWER_WITHIN_MS = 20_000
const MAX_ANSWER_BYTES = 4 * 1024 * 1024
const MOST_RELEASES = 200
const MAX_NOTES_LETTERS = 100_000

/**
 * A bad `summary` merely becomes undefined; a fault in another field makes the whole entry
 * invalid.
 */
const ReleaseSchema = z.object({
  version: z.string().min(1).max(64),
  publishedAt: z.string().refine((at) => !Number.isNaN(Date.parse(at))),
  summary: z.string().max(4000).optional().catch(undefined),
  body: z.string().max(MAX_NOTES_LETTERS),
})

export type ReleasesServices = {
  /** The address of the list of releases, in JSON. */
  address: string
  fetch?: typeof fetch
}

/** The app's releases and their notes, as published by its makers. */
type Releases = {
  /** Newest first. Throws if the list can't be read. */
  list(): Promise<Release[]>
  /** Undefined if the list doesn't contain the version. */
  notesFor(version: string): Promise<Release | undefined>
}

export function createReleases({ address, fetch: ask = fetch }: ReleasesServices): Releases {
  // The ETag and its releases are replaced together, so a 304 refers to exactly this list.
  let held: { etag?: string; releases: Release[] } | undefined
  let reading: Promise<Release[]> | undefined

  async function read(): Promise<Release[]> {
    const response = await ask(address, {
      headers: { accept: 'application/json', ...(held?.etag !== undefined && { 'if-none-match': held.etag }) },
      redirect: 'error',
      signal: AbortSignal.timeout(ANSWER_WITHIN_MS),
    })
    // Must come before the check of `ok`, which is false for 304.
    if (response.status === 304 && held) return held.releases
    if (!response.ok) {
      await response.body?.cancel()
      throw new Error(`The release notes answered ${response.status}`)
    }
    // Checks only that the answer is an array, so one bad entry can't reject the others.
    const given = z.array(z.unknown()).parse(JSON.parse(await readText(response, MAX_ANSWER_BYTES)))
    // The limit applies before the entries are checked, so unreadable ones count towards it. In
    // the sort, `1.9.0` against `1.10.0` gives 1 - 0 = 1, which puts `1.10.0` first.
    const releases = given
      .slice(0, MOST_RELEASES)
      .flatMap((one) => ReleaseSchema.safeParse(one).data ?? [])
      .toSorted((one, other) => Number(isNewer(other.version, one.version)) - Number(isNewer(one.version, other.version)))
    held = { etag: response.headers.get('etag') ?? undefined, releases }
    return releases
  }
  /** Simultaneous calls share one request. */
  const list = () => (reading ??= read().finally(() => (reading = undefined)))

  return {
    list,
    async notesFor(version) {
      const find = (releases: readonly Release[] = []) => releases.find((release) => release.version === version)
      return find(held?.releases) ?? find(await list())
    },
  }
}
