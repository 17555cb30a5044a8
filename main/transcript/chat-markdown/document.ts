import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { tesselwickAddress } from '@tesselwick/shared/app-links.ts'
import { oneLine } from '@tesselwick/shared/one-line.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { FoldedChat, FoldedSession } from '@tesselwick/workspace/lib/records/fold/folded-chat.ts'
import { sessionOf } from '@tesselwick/workspace/lib/records/write/session-row.ts'
import { textForMessage } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { stringify } from 'yaml'
import { createPause } from '../../base/pauses.ts'
import { dayHeading, timeHeading } from './moments.ts'
import { sharedLabels } from './self-contained.ts'
import { visibleBlocks } from './visible-blocks.ts'
import { details, workLines } from './work-lines.ts'

/**
 * Writes a chat as a Markdown document that reads as the person saw it. The agent's work between the messages is folded. Returns nothing if
 * the chat has no conversation yet.
 */
export async function renderChatMarkdown({
  chat,
  id,
  rootDir,
}: {
  chat: Pick<FoldedChat, 'sessions'>
  id: ChatId
  /** The workspace's folder. Files inside it are named relative to it. */
  rootDir: string
}): Promise<string | undefined> {
  const own = chat.sessions.find(({ parent }) => !parent)
  if (!own) return undefined
  // These two blocks identify the file as a chat's transcript, so nothing may come before or between them.
  const blocks = [frontMatter(own, id), `[Open this chat in ${APP_NAME}](${tesselwickAddress('chat', id)})`]
  const pause = createPause()
  const work = await workLines(chat, own.id, rootDir, pause)
  const shared = await sharedLabels(own.messages.map(textForMessage), pause)
  let next = 0
  let lastDay = ''

  const markDay = (at: Date) => {
    const day = dayHeading(at)
    if (day !== lastDay) blocks.push(`## ${day}`)
    lastDay = day
  }
  const foldUpTo = async (at = Infinity) => {
    const from = next
    while (next < work.length && work[next].at.getTime() < at) next++
    if (next === from) return
    markDay(work[from].at)
    blocks.push(await details(work.slice(from, next), pause))
  }

  for (const message of own.messages) {
    await pause()
    const shown = visibleBlocks(message, shared)
    if (!shown.length) continue
    const { at } = shown[0]
    await foldUpTo(at.getTime())
    markDay(at)
    blocks.push(`### ${message.role === 'user' ? 'You' : APP_NAME} at ${timeHeading(at)}`, ...shown.map(({ text }) => text))
  }
  await foldUpTo()
  return `${blocks.join('\n\n')}\n`
}

function frontMatter(session: FoldedSession, id: ChatId): string {
  const fields = { title: oneLine(sessionOf(session).title), chat: id, started: session.createdAt.toISOString() }
  return `---\n${stringify(fields, { lineWidth: 0 })}---`
}
