import { existsSync, realpathSync, statSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { z } from 'zod'
import { mkdirSync, mkdtempSync, rmSync } from '../../../base/files/own-data.ts'
import { logger } from '../../../base/logger.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../../base/workspace-config.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { inheritedEnv } from '../../launch/inherited-env.ts'
import type { SandboxState } from '../probe.ts'
import { registryNumber, windowsTool } from '../windows-tools.ts'
import { FAULTS, probeTier, runInFolder, runNow, type Fault, type RunNow, type Verdict } from './canary.ts'
import { mxcLaunch } from './launch.ts'
import { mxcPolicyFor } from './policy.ts'

const log = logger.scope('sandbox')

/** The folder for requests to the launcher, which agents' programs can't reach. */
export const mxcRequestsDir = (): string => path.join(runtimeLayout(getWorkspaceConfig().runtimeDir).sandbox, 'mxc-requests')
const verdictsFile = () => path.join(runtimeLayout(getWorkspaceConfig().runtimeDir).sandbox, 'mxc-verdicts.json')

/** Whether Windows' sandbox can restrict the programs that this process starts. */
export function mxcState(platform: NodeJS.Platform = process.platform, run: RunNow = runNow): SandboxState {
  if (platform !== 'win32' || process.env['TESSELWICK_MXC'] === '0' || !hasWorkspaceConfig()) return 'unavailable'
  const launcher = getWorkspaceConfig().mxcExecPath
  if (!launcher || !existsSync(launcher)) return 'unavailable'
  const { kind } = mxcVerdict(launcher, run)
  return kind === 'works' ? 'works' : kind === 'fails' ? 'unavailable' : 'failed'
}

/** The last part of Windows' version, which changes with its monthly updates. */
export function updateRevision(run: RunNow = runNow): number | undefined {
  const key = 'HKLM\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion'
  const { status, stdout } = run(windowsTool('reg.exe'), ['query', key, '/v', 'UBR'])
  return status === 0 ? registryNumber(stdout, 'UBR') : undefined
}

const VerdictSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('works') }),
  z.object({ kind: z.literal('fails'), reason: z.string() }),
])
const known = new Map<string, Verdict>()
let build: string | undefined

/** The canary's verdict, found once for each launcher and build of Windows. If the canary gave no answer, it runs again. */
function mxcVerdict(launcher: string, run: RunNow = runNow): Verdict {
  const fault = FAULTS.find((name) => name === process.env['TESSELWICK_MXC_FAULT'])
  if (fault) return warned(askCanary(launcher, run, fault))
  const { mtimeMs, size } = statSync(launcher)
  build ??= `${os.release()}.${updateRevision(run) ?? 'unknown'}`
  const key = [launcher, size, Math.round(mtimeMs), build].join(' ')
  const verdict = known.get(key) ?? storedVerdict(key) ?? warned(askCanary(launcher, run))
  if (verdict.kind === 'noAnswer') return verdict
  if (!known.has(key)) store(key, verdict)
  known.set(key, verdict)
  return verdict
}

function warned(verdict: Verdict): Verdict {
  if (verdict.kind !== 'works') log.warn(`MXC does not hold native commands here (${verdict.kind}): ${verdict.reason}`)
  return verdict
}

function storedVerdict(key: string): Verdict | undefined {
  const read = readJsonRecordSync(verdictsFile())
  return read.kind === 'read' && Object.hasOwn(read.record, key) ? VerdictSchema.safeParse(read.record[key]).data : undefined
}

function store(key: string, verdict: Verdict) {
  try {
    updateJsonRecordSync(verdictsFile(), () => ({ [key]: verdict }))
  } catch (error) {
    log.warn('What the sandbox’s canary saw could not be kept, so it runs again next time', error)
  }
}

function askCanary(launcher: string, run: RunNow, fault?: Fault): Verdict {
  const objection = probeTier(launcher, run)
  if (objection) return objection
  const folder = realpathSync.native(mkdtempSync(path.join(os.tmpdir(), 'tesselwick-canary-')))
  try {
    const root = path.join(folder, 'root')
    mkdirSync(root)
    return runInFolder(root, {
      fault,
      home: os.homedir(),
      start({ alter, args, cwd, program, reach }) {
        const env = { ...inheritedEnv(), ...getWorkspaceConfig().nodeExecEnv }
        const { file, requestFile, ...launch } = mxcLaunch({
          launcher,
          program,
          args,
          cwd,
          env,
          policy: alter(mxcPolicyFor(reach)),
          requestsDir: mxcRequestsDir(),
        })
        try {
          return run(file, launch.args, { env: inheritedEnv() })
        } finally {
          if (requestFile) rmSync(requestFile, { force: true })
        }
      },
    })
  } catch (error) {
    return { kind: 'noAnswer', reason: `the canary could not be started: ${String(error)}` }
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}
