import type { z } from 'zod'

/** Describes one problem of an input: where it is and what is wrong. */
function issueText({ message, path }: Pick<z.core.$ZodIssue, 'message' | 'path'>): string {
  const place = path.map((step) => (typeof step === 'number' ? `[${step}]` : `.${String(step)}`)).join('')
  return place ? `${place.replace(/^\./, '')}: ${message}` : message
}

export const issuesText = (issues: readonly z.core.$ZodIssue[]): string => issues.map(issueText).join('; ')
