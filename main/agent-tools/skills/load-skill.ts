/*
 * Gives the model a skill's instructions by name, and prepares the folder that its scripts run in.
 * A call finds the skill, checks that the chat may read it, sets up its packages, and then
 * remembers the folder for the session, so a load that is refused or fails on the way leaves the
 * earlier folder in place. The structured result goes through `loadText`, which writes what the
 * model reads. The browser's guide takes a short way round all this, because it has no folder.
 */
import { fail, ok } from '@tesselwick/shared/result.ts'
import type { ToolCall, ToolResult } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import type { BrowserSkill } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import { LoadSkillInputSchema, LoadSkillOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/load-skill.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import ignore from 'ignore'
import type { z } from 'zod'
import { carried, enclosed, line } from '../../base/turns/system-note.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { FOLDER_VARIABLES } from '../../permissions/places/folder-variables.ts'
import { reachOf } from '../../permissions/rules/reach.ts'
import { findSkills } from '../../runtimes/skills/discovery/find-skills.ts'
import { SKILL_COPY_IGNORE } from '../../runtimes/skills/package/ignore-rules.ts'
import { getSkillRuntime } from '../../runtimes/skills/runtime-needs.ts'
import { renderSkillCatalog } from '../../runtimes/skills/skill-catalog.ts'
import { listSkillFiles, truncateSkillContent } from '../../runtimes/skills/skill-content.ts'
import { resolveSkillName } from '../../runtimes/skills/skill-names.ts'
import { SKILL_NAMES, type SkillRecord } from '../../base/skills/skill-record.ts'
import { getSkillSources } from '../../base/skills/skill-sources.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'
import { shellPath } from '../../shell/paths/spelling.ts'
import { browserOfCalls } from '../bash-call/bash-services.ts'
import { defineCapability } from '../capabilities/capability.ts'
import { ifThere } from '../capabilities/abilities.ts'
import { modelTool } from '../model-tools/model-tool.ts'
import { rememberLoadedSkill } from './last-loaded-skill.ts'
import { setUpSkill, type InstallResult } from '../../runtimes/skills/set-up-skill.ts'

type Output = z.infer<typeof LoadSkillOutputSchema>
type Loaded = Extract<Output, { state: 'success' }>
type Call = ToolCall<z.infer<typeof LoadSkillInputSchema>>

/** Loading may have to download packages. */
const TIMEOUT_MS = 10 * 60_000
/**
 * Matches paths in the manner of a `.gitignore`. The `ignore` library accepts only relative paths
 * and throws on others, so the listed files must be relative to the skill's folder.
 */
const SKILL_DEVELOPMENT_FILES = ignore().add(SKILL_COPY_IGNORE)

/**
 * In the template, `$${…}` writes a dollar sign and then the variable's name, so the model sees a
 * shell variable that it can use in commands.
 */
const DESCRIPTION = `Loads a skill: instructions for one kind of work, with the files and scripts that go with them.

- Load a skill before you begin work that it fits, and follow what it says.
- Its folder is in \`$${FOLDER_VARIABLES.skill}\` from then on. Run its scripts there, but write nothing into it.`

const loadSkillCapability = defineCapability({
  name: 'skills.load',
  summary: 'Loads a skill’s instructions and sets up what it depends on.',
  input: LoadSkillInputSchema,
  surfaces: {
    tool: {
      name: TOOL_NAMES.loadSkill,
      description: DESCRIPTION,
      readOnly: true,
      output: LoadSkillOutputSchema,
      timeoutMs: () => TIMEOUT_MS,
      execute: loadSkill,
      // The model gets this text instead of the structured output. The output still matters:
      // `lastLoadIn` reads `state` and `skillDir` from it in the session's history.
      toModelOutput: ({ output }) => ({ type: 'text', value: loadText(output) }),
    },
  },
})

export const LoadSkill = modelTool(loadSkillCapability)

async function loadSkill(call: Call): Promise<ToolResult<Output>> {
  const { chatId, input, sessionId, signal } = call
  // Only this one name asks the browser for its guide. If there is no browser service or it has no
  // guide, the name is looked up among the skills like any other.
  const guide = input.name === SKILL_NAMES.agentBrowser ? await browserOfCalls()?.guide() : undefined
  if (guide) return ok(loadedGuide(guide))
  const skills = await findSkills(getSkillSources(getWorkspaceConfig()))
  const found = resolveSkillName(skills, input.name)
  // An unknown or ambiguous name is a normal result, not an error, so that the model gets the
  // suggestions and the list to choose from. The list has only the skills that the model may
  // invoke.
  if (!('skill' in found)) {
    const { entries } = renderSkillCatalog(skills.filter(({ modelInvocable }) => modelInvocable))
    return ok({ state: 'not-found', name: input.name, suggestions: found.suggestions, available: entries })
  }
  const { skill } = found
  // Has to come before the setup, so that nothing is prepared or listed from a folder that is
  // closed to the chat.
  const refusal = await refusalOf(skill, call)
  if (refusal) return fail(new Error(refusal))
  const needs = await getSkillRuntime(skill.skillDir, skill.name)
  if ('error' in needs) return fail(new Error(needs.error))
  // `folder` can differ from `skill.skillDir`, for instance for a shipped skill that is copied or
  // one whose packages are built elsewhere. Everything after this has to use `folder`.
  const { folder, installResults, origin } = await setUpSkill({ chatId, needs, signal, skill })
  const { files, truncated } = await listSkillFiles(folder, signal)
  rememberLoadedSkill(sessionId, folder)
  const { content, truncated: contentTruncated } = truncateSkillContent(instructionsOf(skill, origin))
  // `truncated` is about the list of files and `contentTruncated` about the instructions; either
  // can be true without the other.
  return ok({
    state: 'success',
    name: skill.id,
    skillName: skill.name,
    description: skill.description,
    origin,
    content,
    contentTruncated,
    files: files.filter((file) => file !== 'SKILL.md' && !SKILL_DEVELOPMENT_FILES.ignores(file)),
    truncated,
    skillDir: folder,
    skillFolder: shellPath(folder),
    ...(installResults.length > 0 && { installResults }),
  })
}

/** The app composes the browser's guide, so it has no folder. */
const loadedGuide = ({ content, contentTruncated, name }: Omit<BrowserSkill, 'earlier'>): Loaded => ({
  state: 'success',
  name,
  skillName: name,
  origin: 'tesselwick',
  content,
  contentTruncated,
  files: [],
  truncated: false,
  skillDir: '',
})

/**
 * Returns why a skill may not be loaded, if so. Chats can write in the workspace's skills folder, and a link there could point to a folder
 * that is closed to this chat. The app itself reads skills, without the chat's rules.
 */
async function refusalOf({ name, skillDir, source }: SkillRecord, { chatId, partId, sessionId }: Call): Promise<string | undefined> {
  // Only skills from the workspace's own folder are checked against the chat's rules; the other
  // sources pass without a look at them.
  if (source !== 'workspace') return undefined
  const { rules } = await sessionLayout({ chatId, partId, sessionId })
  // Anything short of `allow` refuses the skill, so a folder that first needs the user's consent
  // counts as closed here.
  if (reachOf(rules, skillDir, 'read').level === 'allow') return undefined
  const ask = ifThere(TOOL_NAMES.askPermission, ` Ask for that folder with \`${TOOL_NAMES.askPermission}\` first.`)
  return `The skill "${name}" is a link to \`${shellPath(skillDir)}\`, which the user's settings do not open to you.${ask}`
}

/**
 * Both the name and the origin have to match. A skill of the workspace that has the guide's name
 * keeps its content as it is, without the line about the version.
 */
const instructionsOf = ({ content, name }: SkillRecord, origin: Loaded['origin']) =>
  name === SKILL_NAMES.tesselwickGuide && origin === 'tesselwick'
    ? `${content}\n\nThis is version ${getWorkspaceConfig().appVersion} of the app, on ${process.platform}.`
    : content

const RUNTIMES = { node: 'Node.js', python: 'Python' }
/**
 * The `Record` type demands a sentence for each origin, so adding an origin to the schema fails to
 * compile until it has one here.
 */
const ORIGINS: Record<Loaded['origin'], string> = {
  external: 'It belongs to another program on this computer: you cannot change it, and no packages are installed for it.',
  'in-repo': "It is linked into the workspace's skills from elsewhere.",
  tesselwick: 'It comes with the app: you cannot change it.',
  workspace: `It is one of the workspace's own: you can improve it, in \`$${FOLDER_VARIABLES.workspaceSkills}\`, when the user asks for that.`,
}

function loadText(output: Output): string {
  if (output.state === 'not-found') return notFoundText(output)
  const { content, contentTruncated, files, installResults = [], origin, skillDir, skillFolder, skillName, truncated } = output
  // A row that doesn't apply is `false` and is dropped below. For the browser's guide the part
  // about the folder falls away, and the row reads: Skill `agent-browser`. It comes with the app:
  // you cannot change it.
  const rows = [
    `Skill \`${line(skillName)}\`${skillDir && `, in \`${line(skillFolder ?? skillDir)}\` (\`$${FOLDER_VARIABLES.skill}\`)`}. ${ORIGINS[origin]}`,
    files.length > 0 && `Its files: ${files.map(line).join(', ')}${truncated ? ', and more' : ''}`,
    ...installResults.map(installText),
    contentTruncated && 'Only the beginning of its instructions fits here. Read the rest in its `SKILL.md`.',
  ]
  // Only the instructions are enclosed in the tag; the rows about the folder, files and packages
  // stay outside, as the app's own words.
  return [rows.filter((row) => row !== false).join('\n'), enclosed('skill_instructions', content)].join('\n\n')
}

function installText(result: InstallResult): string {
  const packages = `${RUNTIMES[result.runtime]} packages`
  if (result.state === 'success') return `Its ${packages} are set up.`
  if (result.state === 'skipped') return `Its ${packages} were not installed, since it is not one of the workspace's skills.`
  // The installer's output is added only if it is text. Otherwise the sentence ends with a full
  // stop and gives no reason.
  const why = typeof result['output'] === 'string' ? `: ${carried(result['output'].trim())}` : '.'
  return `Its ${packages} could not be set up${why}`
}

/**
 * The wording "no one skill" fits both cases: nothing has the name, or several do and are
 * suggested. For the name `nothing` and one known skill, the lines are: There is no one skill
 * named `nothing`. These are there: - workspace:report: Works on files.
 */
function notFoundText({ available, name, suggestions }: Extract<Output, { state: 'not-found' }>): string {
  const meant = suggestions.length ? ` Several go by it: ${suggestions.map((each) => `\`${line(each)}\``).join(', ')}.` : ''
  const known = available.map((entry) => `- ${line(entry.name)}${entry.description ? `: ${line(entry.description)}` : ''}`)
  return [
    `There is no one skill named \`${line(name)}\`.${meant}`,
    known.length ? 'These are there:' : 'None are installed.',
    ...known,
  ].join('\n')
}
