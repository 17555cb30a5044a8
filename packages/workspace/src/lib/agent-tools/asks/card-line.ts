import { nameOf } from '../../transcript/written-file.ts'
import type { AskRecord } from './ask-record.ts'
import type { DrawnAsk } from './drawn-ask.ts'

/** Describes in one line what an ask is waiting for. */
export function cardLine(card: AskRecord | DrawnAsk): string {
  if (card.kind === 'question')
    return ('question' in card ? card.question : (card.questions[0] ?? '')).trim() || 'Waiting for you to answer'
  if (card.kind === 'sign-in') {
    const waiting = card.apps.filter(({ standing }) => standing === 'waiting')
    return `Waiting for you to connect ${(waiting.length ? waiting : card.apps).map(({ name }) => name).join(', ')}`
  }
  const on = card.kind === 'permission' ? card.on : card.kind
  if (on === 'page') return card.askers[0]?.title ?? `Waiting for you on ${siteOf(card.page?.url)}`
  const status = 'status' in card ? card.status : card.stage.is === 'waiting' ? card.stage.on : 'open'
  const name = on === 'folder' ? nameOf(card.target) : card.target
  if (status === 'macos-asking') return `Your Mac is asking about ${name}`
  if (status === 'windows-blocked') return `Windows is blocking changes to ${name}`
  return `Waiting for your OK to use ${name}`
}

const siteOf = (url: string | undefined) => (url && URL.parse(url)?.hostname.replace(/^www\./, '')) || 'a page'
