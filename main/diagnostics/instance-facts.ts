import path from 'node:path'
import { procedure } from '../base/procedures.ts'
import { isDeveloperModeOn } from './captures/captures-host.ts'
import { currentBuild } from './captures/current-build.ts'
import { getCaptureEnvironment } from './exceptions/environment.ts'

/**
 * What tells this instance of the app from others running beside it. For developers only. A packaged app in the usual folder reports only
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
