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

/** Redacts all parts with one redactor. The chat comes first, so that the people named in it are removed from the other parts too. */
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
