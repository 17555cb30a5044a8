import os from 'node:os'
import path from 'node:path'
import { gitIgnoreList } from '../../permissions/places/git-ignore-list.ts'

/** The author of commits that the agent makes, who is never the person. */
const GIT_AGENT_NAME = 'Tesselwick agent'
const GIT_AGENT_EMAIL = 'agent@tesselwick.invalid'
/** Without ssh, which would use the person's keys, and without helpers that a repository names. */
const ALLOWED_PROTOCOLS = 'file:git:http:https'

type GitEnvironment = Record<string, string | undefined>
type GitServices = {
  /** The git that comes with the app, if there is one. */
  gitProgram?: string | undefined
  platform?: NodeJS.Platform
  appPath?: string | undefined
}

/**
 * Variables that separate git from the person's configuration, credentials and identity. Merge them over the environment that was passed
 * in. Scripts start git by name in many places, so a single command couldn't take care of this.
 */
export function gitSubprocessEnv(
  incoming: GitEnvironment = {},
  { appPath = process.env['PATH'], gitProgram, platform = process.platform }: GitServices = {},
): GitEnvironment {
  const searchPath = [gitProgram && path.dirname(gitProgram), incoming['PATH'] ?? appPath].filter(Boolean).join(path.delimiter)
  return { ...disownedGitVars(incoming), ...isolationVariables(platform), ...editorsFor(incoming), PATH: searchPath }
}

/** Nobody can type into an editor. One that takes every text as it is can be chosen, and git starts nothing for `:`. */
function editorsFor({ GIT_EDITOR: editor, GIT_SEQUENCE_EDITOR: forSteps = editor }: GitEnvironment): GitEnvironment {
  const harmless = (given: string | undefined) => (given === 'true' || given === ':' ? ':' : NO_EDITOR)
  return { GIT_EDITOR: harmless(editor), GIT_SEQUENCE_EDITOR: harmless(forSteps) }
}
const NO_EDITOR = 'false'

const isolationVariables = (platform: NodeJS.Platform): GitEnvironment => ({
  GIT_ALLOW_PROTOCOL: ALLOWED_PROTOCOLS,
  GIT_ASKPASS: '',
  GIT_ATTR_NOSYSTEM: '1',
  GIT_AUTHOR_EMAIL: GIT_AGENT_EMAIL,
  GIT_AUTHOR_NAME: GIT_AGENT_NAME,
  GIT_COMMITTER_EMAIL: GIT_AGENT_EMAIL,
  GIT_COMMITTER_NAME: GIT_AGENT_NAME,
  // Otherwise git would look for these lists in folders that agents fill.
  ...configurationOf({
    'core.longpaths': 'true',
    'core.excludesFile': gitIgnoreList(os.homedir()) ?? '',
    'core.attributesFile': '',
  }),
  GIT_CONFIG_GLOBAL: '',
  ...(platform !== 'win32' && { GIT_CONFIG_NOSYSTEM: '1' }),
  GIT_TERMINAL_PROMPT: '0',
  SSH_ASKPASS: '',
})

const configurationOf = (settings: Record<string, string>): GitEnvironment => ({
  GIT_CONFIG_COUNT: String(Object.keys(settings).length),
  ...Object.fromEntries(
    Object.entries(settings).flatMap(([key, value], index) => [
      [`GIT_CONFIG_KEY_${index}`, key],
      [`GIT_CONFIG_VALUE_${index}`, value],
    ]),
  ),
})

/** All other git settings in the environment, listed so that they are removed. */
function disownedGitVars(incoming: GitEnvironment): GitEnvironment {
  const names = Object.keys(incoming).filter((name) => /^(?:GIT_|GCM_|SSH_AUTH_SOCK$|SSH_AGENT_PID$)/i.test(name))
  return Object.fromEntries(names.map((name) => [name, undefined]))
}
