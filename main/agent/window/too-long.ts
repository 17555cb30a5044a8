import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { noteReportedContextLength } from '@tesselwick/ai-gateway/lib/reported-context.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'

/** How providers name the window in a refusal: "maximum context length is 8192 tokens", "9000 tokens > 8192 maximum". */
const WINDOW_PATTERNS = [
  /\b(?:context (?:length|size|window)|tokens allowed)(?: of| is|:)? ?\(?(\d[\d,]{2,})\b/i,
  /> ?(\d[\d,]{2,}) maximum/i,
]

/**
 * Whether the provider turned the session's last request to the model away for its length. The window that it names is
 * kept: nobody may have known it, or another one.
 */
export function wasTooLong(messages: readonly SessionMessage[], model: AIGatewayModel): boolean {
  const { aiGatewayModel: asked, error, modelId } = messages.findLast(({ role }) => role === 'assistant')?.metadata ?? {}
  if (error?.classification !== 'context-overflow' || modelId !== model.canonicalId) return false
  const told = WINDOW_PATTERNS.map((pattern) => pattern.exec(error.message)?.[1]).find((found) => found !== undefined)
  const isSameOffer = asked?.params?.providerConfigId === model.params.providerConfigId
  if (told !== undefined && isSameOffer) noteReportedContextLength(model, Number(told.replaceAll(',', '')))
  return true
}
