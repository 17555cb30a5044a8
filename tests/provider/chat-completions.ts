import { isText, isThought, isToolCall, wordsOf, type SettledReply, type Speech } from './reply.ts'

const FINISH = { end: 'stop', tools: 'tool_calls', length: 'length', refused: 'content_filter' } as const

const usageOf = ({ usage }: SettledReply) => ({
  prompt_tokens: usage.input,
  completion_tokens: usage.output,
  total_tokens: usage.input + usage.output,
  prompt_tokens_details: { cached_tokens: usage.cachedInput },
  completion_tokens_details: { reasoning_tokens: usage.reasoning },
})

export const chatCompletions: Speech = {
  whole(reply, model) {
    const thoughts = reply.parts.filter(isThought).map(({ thought }) => thought)
    const calls = reply.parts.filter(isToolCall)
    return {
      id: reply.id,
      object: 'chat.completion',
      created: 1_700_000_000,
      model,
      choices: [
        {
          index: 0,
          finish_reason: FINISH[reply.stop],
          message: {
            role: 'assistant',
            content: reply.parts.filter(isText).join('') || null,
            ...(thoughts.length ? { reasoning_content: thoughts.join('') } : {}),
            ...(calls.length
              ? {
                  tool_calls: calls.map(({ id, tool, input }) => ({
                    id,
                    type: 'function',
                    function: { name: tool, arguments: JSON.stringify(input) },
                  })),
                }
              : {}),
          },
        },
      ],
      usage: usageOf(reply),
    }
  },

  events(reply, model, request) {
    const chunk = (rest: object) =>
      `data: ${JSON.stringify({ id: reply.id, object: 'chat.completion.chunk', created: 1_700_000_000, model, ...rest })}\n\n`
    const delta = (value: object, finish_reason: string | null = null) => chunk({ choices: [{ index: 0, delta: value, finish_reason }] })
    const events: (string | Promise<unknown>)[] = [delta({ role: 'assistant', content: '' })]
    let calls = 0
    for (const part of reply.parts) {
      if (isText(part)) events.push(...wordsOf(part).map((content) => delta({ content })))
      else if (isThought(part)) events.push(...wordsOf(part.thought).map((reasoning_content) => delta({ reasoning_content })))
      else if (isToolCall(part)) {
        const index = calls++
        events.push(delta({ tool_calls: [{ index, id: part.id, type: 'function', function: { name: part.tool, arguments: '' } }] }))
        for (const piece of wordsOf(JSON.stringify(part.input)))
          events.push(delta({ tool_calls: [{ index, function: { arguments: piece } }] }))
      } else events.push(part)
    }
    events.push(delta({}, FINISH[reply.stop]))
    const options = request.stream_options as { include_usage?: boolean } | undefined
    if (options?.include_usage) events.push(chunk({ choices: [], usage: usageOf(reply) }))
    events.push('data: [DONE]\n\n')
    return events
  },
}
