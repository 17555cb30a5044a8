import { createHash } from 'node:crypto'
import { mkdir, readdir, rename, stat, utimes } from 'node:fs/promises'
import path from 'node:path'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { besideName, buildOnce, removeWhole, type FailureRecord, type UsabilityTest } from '../../build-once.ts'
import { apartFromCalls } from '../../python/run-uv.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { sharedTools, toolFoldersIn, type ToolFolders } from '../../../shell/environment/tool-folders.ts'

// The packages of skills. Each environment is named by what it is built from: every chat reads it, and nobody changes it.

/** Raised when environments are to be built in another way than those that stand. */
const ENVIRONMENT_FORMAT = 1
const NAME_LENGTH = 16
/** Keeps what is built for the app's own skills from caches that no chat may write apart from everything else. */
export const SHIPPED_ENVIRONMENT_PREFIX = 'app-'

export const BUILD_TIMEOUT_MS = 8 * 60 * 1000

export const environmentsDir = (): string => runtimeLayout(getWorkspaceConfig().runtimeDir).environments

export function environmentDir(isShipped: boolean, texts: readonly string[]): string {
  const hash = createHash('sha256')
  for (const text of [String(ENVIRONMENT_FORMAT), ...texts]) hash.update(text).update('\0')
  return path.join(environmentsDir(), (isShipped ? SHIPPED_ENVIRONMENT_PREFIX : '') + hash.digest('hex').slice(0, NAME_LENGTH))
}

/** What is told to whoever stops waiting for an environment, which others may wait for. */
export const CANCELLED: FailureRecord = { exitCode: 1, output: "Setting up the skill's packages was cancelled.\n" }
const CHANGED: FailureRecord = { exitCode: 1, output: 'The skill was changed while its packages were set up. Try again.\n' }

type Build = {
  target: string
  isUsable: UsabilityTest
  /** Fills the folder, which is there and empty. */
  build: (folder: string, tools: ToolFolders) => Promise<FailureRecord | undefined>
  /** The name that the skill's environment has by now. */
  currentTarget: () => Promise<string | undefined>
}

/** Builds an environment that is missing. Nothing gets the name of what it was not built from. */
export const buildEnvironment = ({ build, currentTarget, isUsable, target }: Build): Promise<FailureRecord | undefined> =>
  apartFromCalls(async () => {
    const failure = await buildOnce(target, isUsable, async (folder) => {
      await removeUnused()
      // A sandbox opens only what is there.
      await mkdir(folder)
      const failure = await withTools(target, (tools) => build(folder, tools))
      return failure ?? ((await currentTarget()) === target ? undefined : CHANGED)
    })
    if (!failure) await noteUse(target)
    return failure
  })

/**
 * What the app ships is built from caches that only such builds fill. Whatever else is built could leave something in them for the next
 * build, so it gets its own, which go with it.
 */
async function withTools<Answer>(target: string, work: (tools: ToolFolders) => Promise<Answer>): Promise<Answer> {
  if (path.basename(target).startsWith(SHIPPED_ENVIRONMENT_PREFIX)) return work(sharedTools())
  const own = besideName(target, 'building')
  const tools = toolFoldersIn(own)
  try {
    for (const folder of Object.values(tools)) await mkdir(folder, { recursive: true })
    return await work(tools)
  } finally {
    await removeWhole(own)
  }
}

const DAY_MS = 24 * 60 * 60 * 1000
/** Every version of a skill leaves an environment behind. One that is wanted again after all is built again. */
const KEPT_UNUSED_MS = 90 * DAY_MS
const ENVIRONMENT_NAME = new RegExp(`^(?:${SHIPPED_ENVIRONMENT_PREFIX})?[0-9a-f]{${NAME_LENGTH}}$`)

/** The folder's own time says when it was last used; which day is enough. */
async function noteUse(folder: string): Promise<void> {
  const now = new Date()
  // Without it the environment is built again one day.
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
    // Nobody is to find half of it.
    const stale = besideName(folder, 'stale')
    await rename(folder, stale).then(
      () => removeWhole(stale),
      () => {},
    )
  }
}
