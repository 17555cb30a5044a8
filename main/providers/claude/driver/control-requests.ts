/** The requests that Claude Code answers outside its conversation, with their parameters. None of them calls a model. */
export type ControlRequests = {
  /** Starts a sign-in. True means to a Claude plan. */
  claudeAuthenticate: [withPlan: boolean]
  /** Answers once the sign-in is complete. */
  claudeOAuthWaitForCompletion: []
  claudeOAuthCallback: [code: string, state: string]
  contextUsage: []
  interrupt: []
  setModel: [model: string]
  usage: []
}

type Wire = { subtype: string } & Record<string, unknown>

const WIRE: { [Name in keyof ControlRequests]: (...input: ControlRequests[Name]) => Wire } = {
  claudeAuthenticate: (loginWithClaudeAi) => ({ subtype: 'claude_authenticate', loginWithClaudeAi }),
  claudeOAuthWaitForCompletion: () => ({ subtype: 'claude_oauth_wait_for_completion' }),
  claudeOAuthCallback: (authorizationCode, state) => ({ subtype: 'claude_oauth_callback', authorizationCode, state }),
  contextUsage: () => ({ subtype: 'get_context_usage' }),
  interrupt: () => ({ subtype: 'interrupt' }),
  setModel: (model) => ({ subtype: 'set_model', model }),
  usage: () => ({ subtype: 'get_usage' }),
}

export function controlRequest<Name extends keyof ControlRequests>(name: Name, input: ControlRequests[Name]): Wire {
  return WIRE[name](...input)
}
