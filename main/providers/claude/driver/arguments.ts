import type { ConversationOptions } from './conversation.ts'

/**
 * Claude Code's command line. Everyone on the computer can read it, so it contains none of the conversation: the system prompt and messages
 * are sent over the input. Values are joined to their options, so that none is taken for an argument of its own.
 */
export function programArguments({
  allowedTools,
  builtInTools,
  effort,
  model,
  server,
  transcript: { forkSession, persistSession, resume, resumeSessionAt, sessionId },
}: ConversationOptions): string[] {
  const values = {
    'input-format': 'stream-json',
    'output-format': 'stream-json',
    model,
    effort,
    thinking: 'adaptive',
    'thinking-display': 'summarized',
    tools: builtInTools.join(','),
    allowedTools: allowedTools.join(','),
    'permission-mode': 'dontAsk',
    'setting-sources': '',
    settings: JSON.stringify({ disableClaudeAiConnectors: true }),
    'mcp-config': JSON.stringify({ mcpServers: { [server.name]: { type: 'sdk', name: server.name } } }),
    'session-id': sessionId,
    resume,
    'resume-session-at': resumeSessionAt,
  }
  const switches = {
    print: true,
    verbose: true,
    'include-partial-messages': true,
    'strict-mcp-config': true,
    'fork-session': forkSession,
    'no-session-persistence': persistSession === false,
  }
  return [
    ...Object.entries(switches).flatMap(([name, isOn]) => (isOn ? [`--${name}`] : [])),
    ...Object.entries(values).flatMap(([name, value]) => (value === undefined ? [] : [`--${name}=${value}`])),
  ]
}
