import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { FailureRecord } from '../../build-once.ts'
import { nearestVenv } from '../../../shell/environment/virtual-env.ts'
import { ensurePythonEnvironment, pythonEnvironmentOf } from './python-environment.ts'
import { trustedSkillFolder } from './trusted-skill.ts'

/** The environment to run in, and one whose packages are found behind its own. */
export type LayeredPython = { venv?: string; layer?: string; error?: never } | { error: FailureRecord; venv?: never; layer?: never }

type ToRun = {
  chatId: ChatId
  /** The folder that the command runs in. */
  folder: string
  lastSkillDir: string | undefined
  script: string | undefined
  signal: AbortSignal | undefined
}

/**
 * Which part a skill's packages have in a run of Python. For the skill's own script its versions win; for everything else
 * those that the agent installed do. Nothing where no skill is concerned.
 */
export async function skillPythonToRun({ chatId, folder, lastSkillDir, script, signal }: ToRun): Promise<LayeredPython | undefined> {
  const near = nearestVenv(chatId, folder)
  const ofScript = await skillWithPython(script)
  if (ofScript) {
    const { error, venv } = await ensurePythonEnvironment(chatId, signal, ofScript)
    return error ? { error } : { venv, ...(near && { layer: near }) }
  }
  const loaded = await skillWithPython(lastSkillDir)
  if (!loaded) return undefined
  const { error, venv } = await ensurePythonEnvironment(chatId, signal, loaded)
  if (!near) return error ? { error } : { venv }
  return error ? undefined : { layer: venv }
}

/** The skill that holds a path, if it brings Python packages that are set up. */
export async function skillWithPython(hostPath: string | undefined): Promise<string | undefined> {
  const skillDir = hostPath === undefined ? undefined : trustedSkillFolder(hostPath)
  return skillDir && (await pythonEnvironmentOf(skillDir)) ? skillDir : undefined
}
