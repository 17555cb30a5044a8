import { FEEDBACK_ACTIONS_MS, type DescribedFeedback, type FeedbackItem } from '../../../shared/problem-reports/reports.ts'
import type { Writeup } from './draft.ts'

export type PartSwitch = { on: boolean; set: (on: boolean) => void }
/** A row in the list of what the feedback contains. */
export type FeedbackPart = {
  title: string
  line: string
  item: FeedbackItem
  /** Set for parts that the person may leave out. */
  sending?: PartSwitch
}

type PartsOptions = {
  /** Undefined until it is known. */
  described?: DescribedFeedback
  sendActions: PartSwitch
  sendChat: PartSwitch
  writeups: readonly Writeup[]
  /** The person's computer in words, such as "your Mac". */
  yourComputer: string
}

/** Returns what is sent with the feedback, in the order of its rows. */
export function partsOf({ described, sendActions, sendChat, writeups, yourComputer }: PartsOptions): FeedbackPart[] {
  const written = writeups.map((writeup, index) => ({
    title: 'Tesselwick’s write-up',
    line: writeup.title,
    item: writeupItem(writeup, index),
  }))
  if (!described) return written
  const { actions, chat, diagnostics } = described
  return [
    ...written,
    ...(chat ? [{ title: 'The chat', line: chat.title, item: chat.item, sending: sendChat }] : []),
    ...(actions
      ? [
          {
            title: 'Your activity',
            line: `The last ${FEEDBACK_ACTIONS_MS / 60_000} minutes, without file or page names.`,
            item: actions,
            sending: sendActions,
          },
        ]
      : []),
    { title: 'Diagnostics', line: `Tesselwick’s version, ${yourComputer} and recent errors.`, item: diagnostics },
  ]
}

export const itemsThatGo = (parts: readonly FeedbackPart[]): FeedbackItem[] =>
  parts.filter(({ sending }) => sending?.on !== false).map(({ item }) => item)

function writeupItem({ text, title }: Writeup, index: number): FeedbackItem {
  const id = index === 0 ? 'writeup' : `writeup-${index + 1}`
  const name = `${id}.md`
  const content = `# ${title}\n\n${text}\n`
  return { id, kind: 'writeup', label: name, files: [{ content, path: name }], bytes: new TextEncoder().encode(content).length }
}
