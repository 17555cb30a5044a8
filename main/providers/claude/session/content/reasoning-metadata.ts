import type { PromptMessage } from '../prompt.ts'

/** What Claude Code returned with its reasoning. Its service accepts the reasoning again only with this. */
type ReasoningMetadata = { model?: string; redactedData?: string; signature?: string }

export function reasoningMetadataOf(providerOptions: PromptMessage['providerOptions']): ReasoningMetadata {
  const { model, redactedData, signature } = providerOptions?.['claude-account'] ?? {}
  return {
    ...(typeof model === 'string' && { model }),
    ...(typeof redactedData === 'string' && { redactedData }),
    ...(typeof signature === 'string' && { signature }),
  }
}
