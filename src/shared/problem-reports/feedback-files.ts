/** Where feedback's files lie in the report. The one who fits a report to the service, and the one who shows it, know them by these. */
export const FEEDBACK_FILES = {
  about: 'diagnostics/about.json',
  log: 'diagnostics/app.log',
  actions: 'activity/actions.jsonl',
} as const

/**
 * What feedback's parts weigh at most, in bytes of JSON. Together they stay below what one report may weigh, so that only the person's
 * own pictures and words are ever too much.
 */
export const FEEDBACK_LIMITS = { chat: 4 * 1024 * 1024, actions: 256 * 1024, log: 512 * 1024 } as const
