import path from 'node:path'
import { procedure } from '../base/procedures.ts'
import { isDeveloperModeOn } from './captures/captures-host.ts'
import { currentBuild } from './captures/current-build.ts'
import { getCaptureEnvironment } from './exceptions/environment.ts'

/**
 * What tells this run of the app from others beside it, for developers alone. A packaged app of the usual folder has nothing to tell but
 * its version.
 */
export const instanceFacts = procedure.handler(async ({ errors }) => {
  if (!isDeveloperModeOn()) throw errors.UNAUTHORIZED({ message: 'Only developer mode tells instances apart.', cause: undefined })
  const { DRIVE_PURPOSE: drivePurpose, USER_DATA_DIR: userDataDir } = process.env
  const { packaged, version } = getCaptureEnvironment().app
  const { branch, name } = packaged ? {} : await checkout()
  return {
    version,
    ...(drivePurpose && { drivePurpose }),
    ...(name && { worktree: name }),
    ...(branch && { branch }),
    ...(userDataDir && { userData: path.basename(userDataDir) }),
  }
})

async function checkout(): Promise<{ branch?: string; name?: string }> {
  const build = await currentBuild()
  return build.env === 'development' ? build : {}
}
