import type { FeedbackItem } from '../../../../src/shared/problem-reports/reports.ts'

/** An item with what its files weigh. */
export function feedbackItem(item: Omit<FeedbackItem, 'bytes'>): FeedbackItem {
  return { ...item, bytes: item.files.reduce((sum, { content }) => sum + Buffer.byteLength(content), 0) }
}

/** What a text adds to a report, which is JSON. */
export const jsonSize = (text: string): number => Buffer.byteLength(JSON.stringify(text)) - 2
