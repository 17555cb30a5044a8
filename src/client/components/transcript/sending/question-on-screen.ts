import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'

/** What the person had in view, with the question that a card was asking as they wrote past it. */
export function withQuestionOnScreen(viewing: ViewContext | undefined, question: ViewContext['question']): ViewContext | undefined {
  return question ? { screen: 'conversation', ...viewing, question } : viewing
}
