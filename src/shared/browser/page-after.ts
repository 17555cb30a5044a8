/*
 * Turns what is known about a page after an agent's command into text for the model. The kind of
 * result chooses the opening sentence, and the page's own messages follow it directly. Snapshot
 * text and a note on omitted lines come last, where the kind has them. Nothing is kept between
 * calls.
 */
import type { PageAfter } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'

const SNAPSHOT = '`agent-browser snapshot -i`'
const OF_A_REGION = 'add `-s <selector>` for one region.'

/** Returns what the model is told about the page after a call's last change to it. */
export function pageAfterText(page: PageAfter): string {
  const { after, kind, omittedLines, summarized, text } = page
  // Ends without punctuation, since each case continues the sentence with its own colon or full
  // stop.
  const head = `Page after \`${after}\`${pageName(page)} (\`agent-browser snapshot -i --delta\`, run for you)`
  // Dropping falsy parts lets cases pass optional text as it is, without leaving blank lines.
  const lines = (first: string, ...others: (false | string | undefined)[]) =>
    [first, ...messageLines(page), ...others].filter(Boolean).join('\n')
  switch (kind) {
    case 'messages':
      return lines(`Messages on the page after \`${after}\` (its live regions, read for you, since \`snapshot -i\` leaves out text):`)
    case 'unchanged':
      return lines(
        `${head}: no interactive element changed since the page's last snapshot. Text outside the controls is compared only where the page announces it (below, when it did); read the rest with \`get text\` if the action should have changed it.`,
      )
    case 'delta':
      // An unsummarized delta makes sense only together with the snapshot before it, so the text
      // says how to get a new one.
      if (!summarized)
        return lines(
          `${head}: only what changed since the page's last snapshot is below, and every other element and ref is as it was. If you no longer have that snapshot, run ${SNAPSHOT}.`,
          text || 'Its structure changed, but no element was added or removed.',
        )
      return lines(
        `${head}: much of the page changed since its last snapshot, so below are only the controls added, removed or renamed. A control's state (checked, expanded, its value) is not compared here. Run ${SNAPSHOT} for the page as it is now, or ${OF_A_REGION}`,
        text || 'No control was added, removed or renamed.',
        omittedLines !== undefined && `${omittedLines} more changed controls are not shown.`,
      )
    case 'full':
      return lines(
        `${head}. Act on these refs directly instead of taking another snapshot; run one only for what this leaves out (\`snapshot -i --urls\` for link addresses).`,
        text,
        omittedLines !== undefined && `${omittedLines} more lines are not shown. Run ${SNAPSHOT} for all of them, or ${OF_A_REGION}`,
      )
  }
}

function pageName({ title, url }: PageAfter): string {
  // A missing or empty title or address is left out. With only the title Cart, the result is ` on
  // "Cart"`, whose leading space joins it to the command.
  const names = [title && `"${title}"`, url].filter(Boolean)
  return names.length ? ` on ${names.join(', ')}` : ''
}

const messageLines = ({ said, showing }: PageAfter): string[] => [
  ...introduced(said, "The page's own message", "The page's own messages"),
  ...introduced(
    showing,
    "The page's status text, which may be from before this step",
    "The page's status texts, which may be from before this step",
  ),
]

function introduced(messages: string | undefined, one: string, several: string): string[] {
  const texts = messages?.split('\n') ?? []
  // Also covers undefined input, which gives no lines at all. A single message stays on the line
  // of its label.
  if (texts.length < 2) return texts.map((text) => `${one}: ${text}`)
  // Two messages, “Saved” and “Sent”, become three lines: the plural label, then “- Saved” and “-
  // Sent”.
  return [`${several}:`, ...texts.map((text) => `- ${text}`)]
}
