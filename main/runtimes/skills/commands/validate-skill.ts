import path from 'node:path'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { getSkillSources, workspaceSkillsDir } from '../../../base/skills/skill-sources.ts'
import { defineCommand, type ShellCommand, type ShellCommandContext, type ShellFileSystem } from '../../../shell/contracts.ts'
import { shellPath } from '../../../shell/paths/spelling.ts'

const VALIDATE_SKILL_COMMAND = 'validate-skill'
/** The limit for all skills of one call together, if nothing else ends it. */
const LIMIT_MS = 30_000

/** Tells the agent what is wrong with a skill that it wrote in the workspace. */
export const createValidateSkillCommand = (): ShellCommand =>
  defineCommand(VALIDATE_SKILL_COMMAND, async (args, context) => {
    try {
      return { stderr: '', ...(await checkSkills(args, context)) }
    } catch (error) {
      const message = messageOf(error)
      return { exitCode: 1, stdout: '', stderr: `${VALIDATE_SKILL_COMMAND}: ${message}\n` }
    }
  })

async function checkSkills(
  args: readonly string[],
  { cwd, fs, signal = AbortSignal.timeout(LIMIT_MS) }: ShellCommandContext,
): Promise<{ exitCode: number; stdout: string }> {
  const config = getWorkspaceConfig()
  const folder = workspaceSkillsDir(config)
  const spelled = shellPath(folder)
  const asked = args.filter((arg) => !arg.startsWith('-')).map((arg) => toSkillName(arg, cwd, spelled))
  if (asked.includes(undefined)) throw new Error(`only skills under ${spelled}/ can be checked.`)
  const there = await skillDirectoryNames(fs, spelled)
  const names = asked.length ? asked.filter((name) => name !== undefined) : there
  if (!names.length) return { exitCode: 0, stdout: `No skills in ${spelled}/ to check.\n` }
  const missing = names.find((name) => !there.includes(name))
  if (missing !== undefined) throw new Error(`no skill named "${missing}" in ${spelled}/.`)

  // Loaded only when needed: they bring parsers for several formats, which every shell would otherwise load at its start.
  const [{ findSkills }, { realPathByLinks }, { formatReport }, { validateSkill }] = await Promise.all([
    import('../discovery/find-skills.ts'),
    import('../discovery/real-path-by-links.ts'),
    import('../check/format-report.ts'),
    import('../check/validate-skill.ts'),
  ])
  const installed = await findSkills(getSkillSources(config)).catch(() => [])
  const reports = []
  for (const name of names) {
    signal.throwIfAborted()
    const skillDir = await realPathByLinks(path.join(folder, name))
    // Check access through the chat's rules first. The check itself isn't bound by them, and a link can lead to a closed folder.
    await fs.readdir(shellPath(skillDir))
    reports.push(await validateSkill({ installed, name, signal, skillDir }))
  }
  const hasErrors = reports.some(({ findings }) => findings.some(({ level }) => level === 'error'))
  const stdout = args.includes('--json') ? `${JSON.stringify(reports, null, 2)}\n` : reports.map(formatReport).join('\n')
  return { exitCode: hasErrors ? 1 : 0, stdout }
}

/** Accepts a skill's name, or a path to the skill or to something in it. */
function toSkillName(arg: string, cwd: string, skillsFolder: string): string | undefined {
  const given = shellPath(arg)
  if (!given.includes('/') && !['.', '..'].includes(given)) return given
  const [name] = path.posix.relative(skillsFolder, path.posix.resolve(cwd, given)).split('/')
  return name && name !== '..' ? name : undefined
}

/** The skills' folders that the chat may look at. */
async function skillDirectoryNames(fs: ShellFileSystem, skillsFolder: string): Promise<string[]> {
  const names = await fs.readdir(skillsFolder).catch(() => [])
  const isFolder = (name: string) =>
    fs.stat(path.posix.join(skillsFolder, name)).then(
      ({ isDirectory }) => isDirectory,
      () => false,
    )
  const areFolders = await Promise.all(names.map(isFolder))
  return names.filter((name, index) => areFolders[index] && !name.startsWith('.')).toSorted()
}
