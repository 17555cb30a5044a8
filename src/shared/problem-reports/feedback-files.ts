/**
 * The paths of feedback's files in a report. Both the code that prepares reports for the service and the code that displays them use these.
 */
export const FEEDBACK_FILES = {
  about: 'diagnostics/about.json',
  log: 'diagnostics/app.log',
  actions: 'activity/actions.jsonl',
} as const

/**
 * The maximum size of each part of feedback, in bytes of JSON. Together they stay below the limit of a report, so that only the person's
 * own pictures and text can ever be too large.
 */
export const FEEDBACK_LIMITS = { chat: 4 * 1024 * 1024, actions: 256 * 1024, log: 512 * 1024 } as const
