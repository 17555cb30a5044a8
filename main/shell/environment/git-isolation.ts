import path from 'node:path'

/** Whoever starts git for the agent: never the person. */
const GIT_AGENT_NAME = 'Tesselwick agent'
const GIT_AGENT_EMAIL = 'agent@tesselwick.invalid'
/** Neither the person's SSH keys nor helpers that a repository names. */
const ALLOWED_PROTOCOLS = 'file:git:http:https'

type GitEnvironment = Record<string, string | undefined>
type GitServices = {
  /** The git that ships with the app, where one does. */
  gitProgram?: string | undefined
  platform?: NodeJS.Platform
  appPath?: string | undefined
}

/**
 * The environment that cuts git off from the person's configuration, credentials and identity, to be merged over the
 * one it was made from: scripts find git by name in more than one place, so that no single command could see to it.
 */
export function gitSubprocessEnv(
  incoming: GitEnvironment = {},
  { appPath = process.env['PATH'], gitProgram, platform = process.platform }: GitServices = {},
): GitEnvironment {
  const searchPath = [gitProgram && path.dirname(gitProgram), incoming['PATH'] ?? appPath].filter(Boolean).join(path.delimiter)
  return { ...disownedGitVars(incoming), ...isolationVariables(platform), PATH: searchPath }
}

const isolationVariables = (platform: NodeJS.Platform): GitEnvironment => ({
  GIT_ALLOW_PROTOCOL: ALLOWED_PROTOCOLS,
  GIT_ASKPASS: '',
  GIT_ATTR_NOSYSTEM: '1',
  GIT_AUTHOR_EMAIL: GIT_AGENT_EMAIL,
  GIT_AUTHOR_NAME: GIT_AGENT_NAME,
  GIT_COMMITTER_EMAIL: GIT_AGENT_EMAIL,
  GIT_COMMITTER_NAME: GIT_AGENT_NAME,
  // Without a name for them, git reads the person's own lists of ignored files and attributes.
  ...configurationOf({ 'core.longpaths': 'true', 'core.excludesFile': '', 'core.attributesFile': '' }),
  GIT_CONFIG_GLOBAL: '',
  ...(platform !== 'win32' && { GIT_CONFIG_NOSYSTEM: '1' }),
  GIT_EDITOR: 'false',
  GIT_SEQUENCE_EDITOR: 'false',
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

/** Every other setting that git reads from the environment, named so that it is taken away. */
function disownedGitVars(incoming: GitEnvironment): GitEnvironment {
  const names = Object.keys(incoming).filter((name) => /^(?:GIT_|GCM_|SSH_AUTH_SOCK$|SSH_AGENT_PID$)/i.test(name))
  return Object.fromEntries(names.map((name) => [name, undefined]))
}
