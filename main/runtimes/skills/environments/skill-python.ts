import path from 'node:path'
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
 * the agent installed do. Empty if no skill is involved. A skill whose packages can't be set up stops only its own scripts.
 */
export async function skillPythonToRun({ chatId, folder, lastSkillDir, script, signal }: ToRun): Promise<LayeredPython | undefined> {
  const near = nearestVenv(chatId, folder)
  const ofScript = await skillWithPython(script)
  if (ofScript) {
    const { error, venv } = await ensurePythonEnvironment(chatId, signal, ofScript)
    return error ? { error: failureOfSkill(ofScript, error) } : { venv, ...(near && { layer: near }) }
  }
  const loaded = await skillWithPython(lastSkillDir)
  if (!loaded) return undefined
  const { error, venv } = await ensurePythonEnvironment(chatId, signal, loaded)
  if (error) return undefined
  return near ? { layer: venv } : { venv }
}

/** Says in one line which skill's packages couldn't be set up, and why. */
export function failureOfSkill(skillDir: string, { exitCode, output }: FailureRecord): FailureRecord {
  const lines = output.split('\n').flatMap((line) => line.trim() || [])
  const reason = lines.find((line) => /^(?:error\b|×)/i.test(line)) ?? lines.at(-1) ?? 'no reason was given'
  const told = reason.replace(/^(?:error:|×)\s*/i, '')
  return { exitCode, output: `The Python packages of the skill "${path.basename(skillDir)}" couldn't be set up: ${told}\n` }
}

/** The skill that contains a path, if it has Python packages to install. */
export async function skillWithPython(hostPath: string | undefined): Promise<string | undefined> {
  const skillDir = hostPath === undefined ? undefined : trustedSkillFolder(hostPath)
  return skillDir && (await pythonEnvironmentOf(skillDir)) ? skillDir : undefined
}
