import { rm } from 'node:fs/promises'
import path from 'node:path'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { artifactName, type FeedRelease } from '../feed/release-file.ts'
import { hashFile } from '../hash-file.ts'
import type { StagedUpdate } from '../installer.ts'

/** The artifact's published SHA-512, in base64. Undefined if the feed doesn't identify the artifact. */
export function publishedSha512({ files }: Pick<FeedRelease, 'files'>, artifact: string): string | undefined {
  const name = path.basename(artifact)
  const named = files.find(({ url }) => artifactName(url) === name)
  if (named) return named.sha512
  const extension = path.extname(name).toLowerCase()
  const alike = files.filter(({ url }) => extension && artifactName(url).toLowerCase().endsWith(extension))
  return alike.length === 1 ? alike[0].sha512 : undefined
}

export const sha512Of = async (file: string): Promise<string> => (await hashFile(file, 'sha512')).digest('base64')

/** Why the file isn't the published artifact. Undefined if it is. */
async function stagedArtifactProblem({ file, info }: StagedUpdate): Promise<string | undefined> {
  const expected = publishedSha512(info, file)
  if (expected === undefined) return `the feed lists no checksum for ${path.basename(file)}`
  try {
    const actual = await sha512Of(file)
    return actual === expected ? undefined : `its sha512 is ${actual}, and the feed published ${expected}`
  } catch (error) {
    return `it could not be read: ${messageOf(error)}`
  }
}

type Check = { platform: NodeJS.Platform; logger: Pick<Logger, 'error' | 'warn'> }

/**
 * Why a downloaded build must not be installed, on systems without signatures. The rejected file is deleted, so that the next check
 * downloads it again instead of reusing it.
 */
export async function rejectedStagedArtifact(staged: StagedUpdate | undefined, { platform, logger }: Check): Promise<string | undefined> {
  if (platform !== 'linux') return undefined
  if (!staged) return 'no staged update was recorded'
  const problem = await stagedArtifactProblem(staged)
  if (problem === undefined) return undefined
  logger.error(`Refusing to install ${staged.file}: ${problem}`)
  await rm(staged.file, { force: true }).catch((error: unknown) => logger.warn('Could not remove the rejected update', error))
  return problem
}
