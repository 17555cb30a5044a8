/** The settings with which a Claude Code process is started. They can't be changed later. */
export type ClaudeCodeShape = {
  executablePath: string
  /** The folder with its sign-in and transcripts. */
  configDir?: string
  /** "default" if no model will be called. */
  modelId: string
  effort?: string
  systemPrompt: string
  /** Claude Code's own tools that remain available. */
  builtInTools: readonly string[]
  tools: readonly ClaudeCodeTool[]
}

/** One of the app's tools that it can use. */
export type ClaudeCodeTool = { name: string; description?: string; inputSchema: Record<string, unknown> }

/** Which conversation a process writes, and how that begins. Without this, nothing is written, so the conversation can't be continued. */
export type ClaudeCodeTranscript = {
  /** A random UUID chosen by the app. */
  claudeSessionId: string
  start:
    | { type: 'new' }
    /** Copies the conversation `from` up to and including its entry `at`. */
    | { type: 'fork'; from: string; at: string }
    /** Reads `from` up to `at`, but writes no transcript. */
    | { type: 'read'; from: string; at: string }
}
