import { hasProxyLogin, networkVariables } from '../../../base/network/network-variables.ts'

/** Variables that would make Claude Code use another account, service or model than the person's plan. */
const SCRUBBED = [
  'ANTHROPIC_API_KEY',
  'ANTHROPIC_AUTH_TOKEN',
  'ANTHROPIC_BASE_URL',
  'ANTHROPIC_BEDROCK_BASE_URL',
  'ANTHROPIC_BETAS',
  'ANTHROPIC_CUSTOM_HEADERS',
  'ANTHROPIC_DEFAULT_HAIKU_MODEL',
  'ANTHROPIC_DEFAULT_OPUS_MODEL',
  'ANTHROPIC_DEFAULT_SONNET_MODEL',
  'ANTHROPIC_FOUNDRY_API_KEY',
  'ANTHROPIC_FOUNDRY_BASE_URL',
  'ANTHROPIC_FOUNDRY_RESOURCE',
  'ANTHROPIC_MODEL',
  'ANTHROPIC_SMALL_FAST_MODEL',
  'ANTHROPIC_VERTEX_BASE_URL',
  'ANTHROPIC_VERTEX_PROJECT_ID',
  'AWS_BEARER_TOKEN_BEDROCK',
  'CLAUDE_CODE_API_KEY_FILE_DESCRIPTOR',
  'CLAUDE_CODE_EFFORT_LEVEL',
  'CLAUDE_CODE_EXTRA_BODY',
  'CLAUDE_CODE_MAX_OUTPUT_TOKENS',
  'CLAUDE_CODE_OAUTH_REFRESH_TOKEN',
  'CLAUDE_CODE_OAUTH_TOKEN',
  'CLAUDE_CODE_OAUTH_TOKEN_FILE_DESCRIPTOR',
  'CLAUDE_CODE_SIMPLE',
  'CLAUDE_CODE_SUBAGENT_MODEL',
  'CLAUDE_CODE_USE_BEDROCK',
  'CLAUDE_CODE_USE_FOUNDRY',
  'CLAUDE_CODE_USE_VERTEX',
  'DISABLE_PROMPT_CACHING',
  'MAX_THINKING_TOKENS',
  // The app's tools may take as long as they need.
  'MCP_TIMEOUT',
  'MCP_TOOL_TIMEOUT',
]

/** Variables that Claude Code sets for the programs it starts, which may include this app. */
const INHERITED = ['AI_AGENT', 'CLAUDECODE', 'CLAUDE_CODE_ENTRYPOINT', 'CLAUDE_CODE_SESSION_ID', 'CLAUDE_CODE_SSE_PORT']

/** Keeps Claude Code from shortening the conversation or adding to it, since the app manages messages, tools and results itself. */
const OVERRIDES = {
  CLAUDE_CODE_MAX_MCP_DESCRIPTION_LENGTH: '1000000',
  MAX_MCP_OUTPUT_TOKENS: '1000000',
  DISABLE_AUTO_COMPACT: '1',
  CLAUDE_CODE_TOTAL_TOKENS_REMINDER: 'off',
  CLAUDE_CODE_DISABLE_REFUSAL_FALLBACK: '1',
  CLAUDE_CODE_DISABLE_NONSTREAMING_FALLBACK: '1',
  CLAUDE_CODE_DISABLE_AUTO_MEMORY: '1',
  CLAUDE_CODE_ENABLE_AWAY_SUMMARY: '0',
  CLAUDE_CODE_DISABLE_ADVISOR_TOOL: '1',
  ENABLE_TOOL_SEARCH: 'false',
}

const LEFT_OUT = new Set([...SCRUBBED, ...INHERITED, ...Object.keys(OVERRIDES), 'CLAUDE_CONFIG_DIR'])

/** The environment for every run of Claude Code, so that all use the same sign-in and rules. */
export function claudeCodeEnvironment(configDir: string | undefined, environment = process.env): Record<string, string> {
  // Windows ignores case in the names of variables.
  const isKept = (name: string, value: string) => !LEFT_OUT.has(name.toUpperCase()) && !hasProxyLogin(name, value)
  const kept = Object.entries(environment).flatMap(([name, value]) => (value && isKept(name, value) ? [[name, value]] : []))
  return { ...Object.fromEntries(kept), ...networkVariables(), ...(configDir && { CLAUDE_CONFIG_DIR: configDir }), ...OVERRIDES }
}
