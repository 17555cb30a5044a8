import type { DataParts } from '../session-message/data-parts/catalogue.ts'

/** Says how the person answered when the agent asked for access to a folder, an app or a page. `told` formats the names. */
export function permissionAnswerSentence(
  { answer, kind, page, target }: DataParts['permissionAnswer'],
  told: (name: string) => string,
): string {
  if (kind === 'page') {
    const site = told(page?.title || page?.url || 'the page')
    return answer === 'declined' ? `You skipped what Tesselwick waited for on ${site}.` : `You finished on ${site}.`
  }
  if (answer === 'declined') return `You said no to ${told(target)}.`
  return `You allowed ${told(target)}${answer === 'always' ? ' from now on' : ''}.`
}
