import { createHash } from 'node:crypto'
import { mkdir, readdir, rename, stat, utimes } from 'node:fs/promises'
import path from 'node:path'
import type { AtStake, EndingScope } from '../../../../src/shared/at-stake-words.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { temporaryFolderName, buildOnce, tryToRemoveFolder, type FailureRecord, type UsabilityTest } from '../../build-once.ts'
import { apartFromCalls } from '../../python/run-uv.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { knownFailure, rememberFailure } from './failed-builds.ts'
import { sharedTools, toolFoldersIn, type ToolFolders } from '../../../shell/environment/tool-folders.ts'

// The packages that skills need. Each environment is named after what it is built from. Every chat can read it, and nobody changes it.

/** Increase it when environments are to be built differently from the existing ones. */
const ENVIRONMENT_FORMAT = 1
const NAME_LENGTH = 16
/** The app's own skills are built from caches that no chat can write to. This prefix keeps them apart from all others. */
export const SHIPPED_ENVIRONMENT_PREFIX = 'app-'

export const BUILD_TIMEOUT_MS = 8 * 60 * 1000

export const environmentsDir = (): string => runtimeLayout(getWorkspaceConfig().runtimeDir).environments

export function environmentDir(isShipped: boolean, texts: readonly string[]): string {
  const hash = createHash('sha256')
  for (const text of [String(ENVIRONMENT_FORMAT), ...texts]) hash.update(text).update('\0')
  return path.join(environmentsDir(), (isShipped ? SHIPPED_ENVIRONMENT_PREFIX : '') + hash.digest('hex').slice(0, NAME_LENGTH))
}

/** The answer for a caller that stops waiting for an environment. Others may still be waiting for it. */
export const CANCELLED: FailureRecord = { exitCode: 1, output: "Setting up the skill's packages was cancelled.\n" }
const CHANGED: FailureRecord = { exitCode: 1, output: 'The skill was changed while its packages were set up. Try again.\n' }

type Build = {
  target: string
  isUsable: UsabilityTest
  /** Fills the folder, which exists and is empty. */
  build: (folder: string, tools: ToolFolders) => Promise<FailureRecord | undefined>
  /** Where the skill's environment belongs now. The skill may have changed during the build. */
  currentTarget: () => Promise<string | undefined>
  /** The address from which the packages come. */
  registry: string
}

const installs = new Set<{ skill: string }>()

/** The skills whose packages are being installed, which goes on when the agent that needed them is stopped. */
export const skillInstalls = ({ kind }: EndingScope): AtStake[] =>
  Array.from(new Set(kind === 'app' ? Array.from(installs, ({ skill }) => skill) : []), (name) => ({
    kind: 'install',
    name,
    fate: 'continues',
  }))

/** Counts the work as the installation of the skill's packages while it runs. */
export async function countedAsInstall<Answer>(skillDir: string, work: () => Promise<Answer>): Promise<Answer> {
  const install = { skill: path.basename(skillDir) }
  installs.add(install)
  try {
    return await work()
  } finally {
    installs.delete(install)
  }
}

/** Builds a missing environment. If the skill changes during the build, the result isn't kept under the old name. */
export const buildEnvironment = ({ build, currentTarget, isUsable, registry, target }: Build): Promise<FailureRecord | undefined> =>
  apartFromCalls(async () => {
    const known = (await isUsable(target)) ? undefined : await knownFailure(target)
    if (known) return known
    const failure = await buildOnce(target, isUsable, async (folder) => {
      await removeUnused()
      // A sandbox can only open folders that exist.
      await mkdir(folder)
      const failure = await withTools(target, (tools) => build(folder, tools))
      return failure ?? ((await currentTarget()) === target ? undefined : CHANGED)
    })
    if (!failure) await noteUse(target)
    else if (failure !== CHANGED) rememberFailure(target, failure, registry)
    return failure
  })

/**
 * What the app ships is built from caches that only such builds fill. Whatever else is built could leave something in them for the next
 * build, so it gets its own, which go with it.
 */
async function withTools<Answer>(target: string, work: (tools: ToolFolders) => Promise<Answer>): Promise<Answer> {
  if (path.basename(target).startsWith(SHIPPED_ENVIRONMENT_PREFIX)) return work(sharedTools())
  const own = temporaryFolderName(target, 'building')
  const tools = toolFoldersIn(own)
  try {
    for (const folder of Object.values(tools)) await mkdir(folder, { recursive: true })
    return await work(tools)
  } finally {
    await tryToRemoveFolder(own)
  }
}

const DAY_MS = 24 * 60 * 60 * 1000
/** Every version of a skill leaves an environment behind. If a deleted one is needed again, it is rebuilt. */
const KEPT_UNUSED_MS = 90 * DAY_MS
const ENVIRONMENT_NAME = new RegExp(`^(?:${SHIPPED_ENVIRONMENT_PREFIX})?[0-9a-f]{${NAME_LENGTH}}$`)

/** Records the last use in the folder's own time, to the day. */
async function noteUse(folder: string): Promise<void> {
  const now = new Date()
  // If this fails, the environment may be deleted early and rebuilt.
  if ((await unusedFor(folder)) > DAY_MS) await utimes(folder, now, now).catch(() => {})
}

const unusedFor = (folder: string): Promise<number> =>
  stat(folder).then(
    ({ mtimeMs }) => Date.now() - mtimeMs,
    () => 0,
  )

async function removeUnused(): Promise<void> {
  for (const name of await readdir(environmentsDir())) {
    const folder = path.join(environmentsDir(), name)
    if (!ENVIRONMENT_NAME.test(name) || (await unusedFor(folder)) < KEPT_UNUSED_MS) continue
    // Rename it first, so that nobody finds a partly deleted one.
    const stale = temporaryFolderName(folder, 'stale')
    await rename(folder, stale).then(
      () => tryToRemoveFolder(stale),
      () => {},
    )
  }
}
