import path from 'node:path'
import { parse } from 'yaml'
import { z } from 'zod'
import { isVersion } from '@tesselwick/shared/version-order.ts'
import type { ReleaseInfo } from '../port.ts'

const FileSchema = z.object({ url: z.string().min(1), sha512: z.string().min(1), size: z.coerce.number().int().positive().optional() })
export type ReleaseArtifact = z.infer<typeof FileSchema>
/** `sha512` is in base64, `url` is relative to the feed. */
export type FeedRelease = ReleaseInfo & { files: ReleaseArtifact[] }

const ReleaseFileSchema = z
  .object({
    version: z.string().refine(isVersion, 'is no version'),
    files: z.array(FileSchema).optional(),
    path: z.string().optional(),
    sha512: z.string().optional(),
  })
  .transform(({ version, files, path: url, sha512 }): FeedRelease => {
    // Older files name a single artifact at the top level.
    return { version, files: files ?? (url && sha512 ? [{ url, sha512 }] : []) }
  })

/** Parses a release file. A version stays a string even if it is written without quotes and looks like a number. */
export const parseRelease = (text: string): FeedRelease => ReleaseFileSchema.parse(parse(text, { schema: 'failsafe' }))

const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = { darwin: '-mac', linux: '-linux' }

/** The file that describes a channel's newest release. Linux builds for processors other than x64 have files of their own. */
export function releaseFileName(channel: string, platform: NodeJS.Platform, arch: string): string {
  return `${channel}${SYSTEMS[platform] ?? ''}${platform === 'linux' && arch !== 'x64' ? `-${arch}` : ''}.yml`
}

/** The name of an artifact on disk. */
export function artifactName(url: string): string {
  try {
    return decodeURIComponent(path.posix.basename(new URL(url, 'https://feed.invalid/').pathname))
  } catch {
    return url.split('/').at(-1)!
  }
}

/** The artifact that this computer installs, chosen by the name's ending. If there are several, the one for this processor. */
export function releaseArtifactFor({ files }: FeedRelease, extension: string, arch: string): ReleaseArtifact | undefined {
  const fitting = files.filter(({ url }) => artifactName(url).toLowerCase().endsWith(extension.toLowerCase()))
  if (fitting.length < 2) return fitting[0]
  const isForArm = (name: string) => /arm64|aarch64/i.test(name)
  return (
    fitting.find(({ url }) => /universal/i.test(artifactName(url))) ??
    fitting.find(({ url }) => isForArm(artifactName(url)) === (arch === 'arm64'))
  )
}
