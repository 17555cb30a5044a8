import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { CaptureBuild } from '../../../src/shared/captures.ts'
import { runProgram } from '../../base/run-program.ts'
import { getCaptureEnvironment } from '../exceptions/environment.ts'

const GIT_MS = 5000

/** The running build, with git's information if it runs from a checkout. The checkout may have changed since the start. */
export async function currentBuild(): Promise<CaptureBuild> {
  const { app, previewName } = getCaptureEnvironment()
  const { version } = app
  if (app.packaged) return previewName === undefined ? { env: 'production', version } : { env: 'preview', name: previewName, version }
  const [branch, commit, root] = await Promise.all([git('--abbrev-ref', 'HEAD'), git('--short', 'HEAD'), git('--show-toplevel')])
  return {
    ...(branch && { branch }),
    ...(commit && { commit }),
    env: 'development',
    ...(root && { name: path.basename(root) }),
    version,
  }
}

export const isSameBuild = (one: CaptureBuild, other: CaptureBuild): boolean => isDeepStrictEqual(one, other)

/** Undefined without git or a repository. */
async function git(...asked: string[]): Promise<string | undefined> {
  const { code, stdout } = await runProgram('git', ['rev-parse', ...asked], { cwd: import.meta.dirname, timeoutMs: GIT_MS })
  return code === 0 ? stdout.trim() || undefined : undefined
}
