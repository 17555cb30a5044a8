import type { MessageError } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'

type Fact = { label: string; value: string }

export function detailFacts(error: MessageError, { metadata }: Pick<TranscriptMessage, 'metadata'>): Fact[] {
  const { cause, kind, message, statusCode, toolName, url } = error
  const model = metadata.aiGatewayModel
  const isCall = kind === 'api-call'
  return [
    { label: 'Error', value: message },
    { label: 'Model', value: model && [model.name?.trim(), model.providerName].filter(Boolean).join(' · ') },
    { label: 'Status', value: isCall && statusCode !== undefined ? String(statusCode) : undefined },
    { label: 'Request', value: isCall ? url : undefined },
    { label: 'Cause', value: isCall || kind === 'unknown' ? cause : undefined },
    { label: 'Tool', value: kind === 'no-such-tool' ? toolName : undefined },
  ].filter((fact): fact is Fact => Boolean(fact.value))
}

/** The provider's response, or the invalid input that the model gave to a tool. */
export function detailBody({ cause, kind, responseBody }: MessageError): string | undefined {
  return (kind === 'api-call' ? responseBody : kind === 'invalid-tool-input' ? cause : undefined)?.trim() || undefined
}

export function detailsText(error: MessageError, message: Pick<TranscriptMessage, 'metadata'>): string {
  const facts = detailFacts(error, message).map(({ label, value }) => `${label}: ${value}`)
  const body = detailBody(error)
  return [facts.join('\n'), ...(body ? [body] : [])].join('\n\n')
}
