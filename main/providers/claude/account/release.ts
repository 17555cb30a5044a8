import { readFileSync } from 'node:fs'
import { z } from 'zod'
import { logger } from '../../../base/logger.ts'

/** The Claude Code release that this build uses, as published for this computer's system. */
export type ClaudeCodeRelease = {
  version: string
  url: string
  binary: string
  /** The file's digest in hexadecimal. No other file is ever run. */
  sha256: string
  /** In bytes. */
  size: number
  packageName: string
  packageVersion: string
}

const FileNameSchema = z.string().regex(/^\w[\w.-]*$/)
const ReleaseManifestSchema = z.object({
  version: FileNameSchema,
  /** The base address for the files of packages: `<files>/<package>@<version>/<file>`. */
  files: z.url({ protocol: /^https?$/ }),
  /** By system and processor, such as "linux-x64". */
  platforms: z.record(
    z.string(),
    z.object({
      binary: FileNameSchema,
      sha256: z.string().regex(/^[\da-f]{64}$/),
      size: z.int().positive(),
      packageName: z.string().regex(/^(@[\w.-]+\/)?[\w.-]+$/),
      packageVersion: FileNameSchema,
    }),
  ),
})

/**
 * The release for this computer from the build's manifest. `TESSELWICK_CLAUDE_CODE` is the manifest's path. Builds without one offer no
 * Claude account.
 */
export function claudeCodeRelease(
  file = process.env.TESSELWICK_CLAUDE_CODE,
  platform = `${process.platform}-${process.arch}`,
): ClaudeCodeRelease | undefined {
  if (!file) return undefined
  try {
    const { files, platforms, version } = ReleaseManifestSchema.parse(JSON.parse(readFileSync(file, 'utf8')))
    const published = platforms[platform] as (typeof platforms)[string] | undefined
    if (!published) return undefined
    const { binary, packageName, packageVersion } = published
    return { version, url: `${files.replace(/\/+$/, '')}/${packageName}@${packageVersion}/${binary}`, ...published }
  } catch (error) {
    logger.error('The manifest of the Claude Code release can’t be read', error)
    return undefined
  }
}
