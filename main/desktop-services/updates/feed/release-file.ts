import path from 'node:path'
import { parse } from 'yaml'
import { z } from 'zod'
import { isVersion } from '@tesselwick/shared/version-order.ts'
import type { ReleaseInfo } from '../port.ts'

const FileSchema = z.object({ url: z.string().min(1), sha512: z.string().min(1), size: z.coerce.number().int().positive().optional() })
export type ReleaseArtifact = z.infer<typeof FileSchema>
/** `sha512` is in base64, `url` relative to the feed. */
export type FeedRelease = ReleaseInfo & { files: ReleaseArtifact[] }

const ReleaseFileSchema = z
  .object({
    version: z.string().refine(isVersion, 'is no version'),
    files: z.array(FileSchema).optional(),
    path: z.string().optional(),
    sha512: z.string().optional(),
  })
  .transform(({ version, files, path: url, sha512 }): FeedRelease => {
    // Older files name a single artifact at their top.
    return { version, files: files ?? (url && sha512 ? [{ url, sha512 }] : []) }
  })

/** A version is text also where the file has it without quotes and it reads as a number. */
export const parseRelease = (text: string): FeedRelease => ReleaseFileSchema.parse(parse(text, { schema: 'failsafe' }))

const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = { darwin: '-mac', linux: '-linux' }

/** The file in which a channel's newest release stands. Linux builds for other processors than x64 have files of their own. */
export function releaseFileName(channel: string, platform: NodeJS.Platform, arch: string): string {
  return `${channel}${SYSTEMS[platform] ?? ''}${platform === 'linux' && arch !== 'x64' ? `-${arch}` : ''}.yml`
}

/** The name that an artifact goes by on disk. */
export function artifactName(url: string): string {
  try {
    return decodeURIComponent(path.posix.basename(new URL(url, 'https://feed.invalid/').pathname))
  } catch {
    return url.split('/').at(-1)!
  }
}

/** What this computer installs, by the name's ending; of several the one for its processor. */
export function artifactFor({ files }: FeedRelease, extension: string, arch: string): ReleaseArtifact | undefined {
  const fitting = files.filter(({ url }) => artifactName(url).toLowerCase().endsWith(extension.toLowerCase()))
  if (fitting.length < 2) return fitting[0]
  const isForArm = (name: string) => /arm64|aarch64/i.test(name)
  return (
    fitting.find(({ url }) => /universal/i.test(artifactName(url))) ??
    fitting.find(({ url }) => isForArm(artifactName(url)) === (arch === 'arm64'))
  )
}
