import { usePlatform } from '../../common/providers/use-platform.ts'

/** What feedback is called. In a version that can't send it, the person writes a report and saves it as a file. */
export const useFeedbackName = (): string => (usePlatform().hasAccounts ? 'Send feedback' : 'Write a report')
