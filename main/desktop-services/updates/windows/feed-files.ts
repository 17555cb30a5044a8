import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { Readable } from 'node:stream'
import { isNewer, isVersion } from '@tesselwick/shared/version-order.ts'
import { z } from 'zod'
import { fetchTrusted, trustedAddress } from '../feed/feed-settings.ts'

/** A feed is a web address or, for testing releases, a folder. */
const isWeb = (feed: string) => /^https?:/i.test(feed)
const addressOf = (feed: string, name: string) => trustedAddress(encodeURIComponent(name), feed.endsWith('/') ? feed : `${feed}/`)
const refusal = (name: string, { status, statusText }: Response) => new Error(`${name}: ${status} ${statusText}`)

/** Whether the feed has the file. Before the first release on a channel it doesn't, which means no update, not a failure. */
export async function hasFeedFile(feed: string, name: string, signal?: AbortSignal): Promise<boolean> {
  if (!isWeb(feed))
    return stat(path.join(feed, name)).then(
      (found) => found.isFile(),
      () => false,
    )
  const response = await fetchTrusted(addressOf(feed, name), { method: 'HEAD', signal })
  if (response.status === 404) return false
  if (!response.ok) throw refusal(name, response)
  return true
}

type FeedFile = { stream: ReadableStream<Uint8Array>; size: number }

export async function openFeedFile(feed: string, name: string, signal?: AbortSignal): Promise<FeedFile> {
  if (!isWeb(feed)) {
    const file = path.join(feed, name)
    const { size } = await stat(file)
    return { stream: Readable.toWeb(createReadStream(file)) as ReadableStream<Uint8Array>, size }
  }
  const response = await fetchTrusted(addressOf(feed, name), { signal })
  if (!response.ok || !response.body) throw refusal(name, response)
  return { stream: response.body, size: Number(response.headers.get('content-length') ?? 0) }
}

/** A full release contains everything that an install needs, unlike a delta to the previous one. */
const FullReleaseSchema = z.object({
  Type: z.literal('Full'),
  Version: z.string().refine(isVersion),
  FileName: z.string().regex(/^[\w][\w.-]*\.nupkg$/),
  SHA256: z.string().regex(/^[\da-f]{64}$/i),
  Size: z.number().int().positive(),
})
export type FullRelease = z.infer<typeof FullReleaseSchema>

function assetsOf(feed: unknown): readonly unknown[] {
  const read = z.object({ Assets: z.array(z.unknown()) }).safeParse(feed)
  return read.success ? read.data.Assets : []
}

const newestOf = <Release extends { Version: string }>(releases: readonly Release[]) =>
  releases.reduce<Release | undefined>((newest, next) => (!newest || isNewer(next.Version, newest.Version) ? next : newest), undefined)

const VersionSchema = FullReleaseSchema.pick({ Type: true, Version: true })

/** The version that an older kind of installation switches to: the running one or a newer one, never an older one. */
export function newestFullRelease(feed: unknown, runningVersion: string): string | undefined {
  const newest = newestOf(assetsOf(feed).flatMap((asset) => VersionSchema.safeParse(asset).data ?? []))?.Version
  return newest !== undefined && !isNewer(runningVersion, newest) ? newest : undefined
}

/** The package of a version and the data to check it. */
export const fullReleaseOf = (feed: unknown, version: string): FullRelease | undefined =>
  assetsOf(feed)
    .flatMap((asset) => FullReleaseSchema.safeParse(asset).data ?? [])
    .find(({ Version }) => Version === version)
