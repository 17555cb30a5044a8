import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { FailureRecord } from '../../build-once.ts'
import { nearestVenv } from '../../../shell/environment/virtual-env.ts'
import { ensurePythonEnvironment, pythonEnvironmentOf } from './python-environment.ts'
import { trustedSkillFolder } from './trusted-skill.ts'

/** The environment to run in (`venv`), and another whose packages are found after its own (`layer`). */
export type LayeredPython = { venv?: string; layer?: string; error?: never } | { error: FailureRecord; venv?: never; layer?: never }

type ToRun = {
  chatId: ChatId
  /** The folder in which the command runs. */
  folder: string
  lastSkillDir: string | undefined
  script: string | undefined
  signal: AbortSignal | undefined
}

/**
 * How to use a skill's packages in a run of Python. For the skill's own script, its versions come first. For everything else, those that
 * the agent installed do. Empty if no skill is involved.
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

/** The skill that contains a path, if it has Python packages to install. */
export async function skillWithPython(hostPath: string | undefined): Promise<string | undefined> {
  const skillDir = hostPath === undefined ? undefined : trustedSkillFolder(hostPath)
  return skillDir && (await pythonEnvironmentOf(skillDir)) ? skillDir : undefined
}
