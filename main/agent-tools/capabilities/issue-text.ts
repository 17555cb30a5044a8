import type { z } from 'zod'

/** One problem of an input in a phrase: where it is, and what is wrong there. */
function issueText({ message, path }: Pick<z.core.$ZodIssue, 'message' | 'path'>): string {
  const place = path.map((step) => (typeof step === 'number' ? `[${step}]` : `.${String(step)}`)).join('')
  return place ? `${place.replace(/^\./, '')}: ${message}` : message
}

export const issuesText = (issues: readonly z.core.$ZodIssue[]): string => issues.map(issueText).join('; ')
