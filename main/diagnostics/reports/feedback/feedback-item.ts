import type { FeedbackItem } from '../../../../src/shared/problem-reports/reports.ts'

/** An item with the total size of its files. */
export function feedbackItem(item: Omit<FeedbackItem, 'bytes'>): FeedbackItem {
  return { ...item, bytes: item.files.reduce((sum, { content }) => sum + Buffer.byteLength(content), 0) }
}

/** How many bytes a text adds to a report, which is JSON. */
export const jsonSize = (text: string): number => Buffer.byteLength(JSON.stringify(text)) - 2
