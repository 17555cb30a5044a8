import type { CallContext } from '../../shell/contracts.ts'
import type { Guide } from './capability.ts'

const RULE =
  'A guide counts as read only where its output is shown: this one, or `tesselwick app guide <slug>` printed whole. One sent to /dev/null or cut with head does not count, and the next request stops here again.'
const WORDS = {
  cli: { lead: 'Not sent (exit 3): before the first request to', next: 'repeat the request' },
  script: { lead: 'Not sent: before the first request to', next: 'run the script again' },
}
const list = new Intl.ListFormat('en', { type: 'conjunction' })

/** The guides that the model has to read before its request is sent, with what to do then. */
export function guidesMessage(guides: readonly Guide[], surface: CallContext['surface']): string {
  const { lead, next } = WORDS[surface]
  const names = list.format(guides.map(({ app }) => `"${app}"`))
  const [first] = guides
  if (guides.length === 1 && first) return `${lead} ${names}, its guide. Read it, then ${next}. ${RULE}\n\n${first.guide.trimEnd()}\n`
  const blocks = guides.map(({ app, guide }) => `--- the guide to "${app}" ---\n\n${guide.trimEnd()}\n`)
  return `${lead} ${names}, the connected API apps whose guides are not read yet. Read them, then ${next}. ${RULE}\n\n${blocks.join('\n')}`
}
