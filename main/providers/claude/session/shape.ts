/** What a process of Claude Code is started with, fixed for its life. */
export type ClaudeCodeShape = {
  executablePath: string
  /** The folder in which it keeps its sign-in and its transcripts. */
  configDir?: string
  /** "default" where no model is asked. */
  modelId: string
  effort?: string
  systemPrompt: string
  /** Its own tools that stay available. */
  builtInTools: readonly string[]
  tools: readonly ClaudeCodeTool[]
}

/** A tool of the app's that it is offered. */
export type ClaudeCodeTool = { name: string; description?: string; inputSchema: Record<string, unknown> }

/** Which conversation a process writes, and how that begins. Without one it writes none, and nothing can continue it. */
export type ClaudeCodeTranscript = {
  /** A random UUID that the app chooses. */
  claudeSessionId: string
  start:
    | { type: 'new' }
    /** A copy of the conversation `from` up to and including its entry `at`. */
    | { type: 'fork'; from: string; at: string }
    /** Reads `from` as it stood at `at`, and writes no transcript. */
    | { type: 'read'; from: string; at: string }
}
