import type { DataParts } from '../session-message/data-parts/catalogue.ts'

/** Says how the person answered when the agent asked for access to a folder, an app or a page. `told` formats the names. */
export function permissionAnswerSentence(
  { answer, computer, kind, page, target }: DataParts['permissionAnswer'],
  told: (name: string) => string,
): string {
  if (kind === 'page') {
    const site = told(page?.title || page?.url || 'the page')
    return answer === 'declined' ? `You skipped what Tesselwick waited for on ${site}.` : `You finished on ${site}.`
  }
  const where = computer === undefined ? '' : ` on ${computer}`
  if (answer === 'declined') return `You said no to ${told(target)}${where}.`
  return `You allowed ${told(target)}${where}${answer === 'always' ? ' from now on' : ''}.`
}
