import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import type { DescribedFeedback } from '../../../../src/shared/problem-reports/reports.ts'
import { createReportRedactor, type KnownFacts } from '../redaction/report-redactor.ts'
import { actionsFeedback } from './actions-feedback.ts'
import { describeChatFeedback, type ChatToDescribe } from './chat-feedback.ts'
import { diagnosticsItem, type ToDiagnose } from './diagnostics-item.ts'

export type ToDescribe = {
  actions: readonly PersonAction[]
  chat?: ChatToDescribe
  diagnose: ToDiagnose
  facts: KnownFacts
}

/** All parts by one redactor, the chat first: whoever it names is then taken out of the others, too. */
export async function describeParts({ actions, chat, diagnose, facts }: ToDescribe): Promise<DescribedFeedback> {
  const redactor = createReportRedactor(facts)
  const described = chat && (await describeChatFeedback(chat, redactor))
  const did = actionsFeedback(actions, redactor)
  const about = chat && { id: chat.id, startedWith: chat.startedWith, trimmed: described?.trimmed }
  return {
    ...(did && { actions: did }),
    ...(described && { chat: described }),
    diagnostics: diagnosticsItem(diagnose, about, redactor),
  }
}
