import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { readWhole } from '@tesselwick/workspace/lib/files/read-whole.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { listChildTasks } from '../../agent/tasks/child-tasks.ts'
import { measureImage } from '../../agent-tools/images/measure-image.ts'
import { MAX_SCREENSHOT_PIXELS } from '../../guests/captures/pieces.ts'
import type { Act, ChatTabs } from '../chat-tabs/contracts.ts'

// Notes added to the end of an `agent-browser` result. Each is given only once.

const SHARED_TABS =
  'The chat and its tasks share every tab: check the page before relying on what you last saw there. Going to another page in this tab undoes their work on it: work that needs this page itself waits for them or asks, and work that needs only the site goes in a tab of your own (`agent-browser tab new <url>`).'

/** Says who has used the session's tabs since its last command in them. */
export async function tabNewsNote(tabs: Pick<ChatTabs, 'takeTabNews'>, { chatId, sessionId }: OfSession, now: number): Promise<string> {
  const news = tabs.takeTabNews(sessionId)
  if (!news.length) return ''
  const tasks = await listChildTasks(chatId)
  const nameOf = (act: Act) => {
    if (act.chatId !== chatId) return 'another chat'
    if (act.sessionId === sessionOfChat(chatId)) return 'the chat'
    const handle = tasks.find(({ id }) => id === act.sessionId)?.handle
    return handle ? `task ${handle}` : 'task of this chat'
  }
  const lines = news.map(({ agents, personAt, targetId }) => {
    const who = agents.map((act) => `${nameOf(act)} ${howLongAgo(now - act.at)}`)
    if (personAt !== undefined) who.push(`the user ${howLongAgo(now - personAt)}`)
    return `Tab ${targetId} was used since your last command in it, by ${who.join(' and ')}.`
  })
  return `${[...lines, SHARED_TABS].join('\n')}\n`
}

function howLongAgo(milliseconds: number): string {
  const seconds = Math.max(1, Math.round(milliseconds / 1000))
  return seconds < 120 ? `${seconds} s ago` : `${Math.round(seconds / 60)} min ago`
}

const POPUPS_CLOSE =
  'Such a tab closes as your turn ends, unless you did something there. If the user wanted it, leave it to them with `tesselwick window show <id>`.'

export function pageOpenedTabsNote(tabs: Pick<ChatTabs, 'takePopups'>, { sessionId }: Pick<OfSession, 'sessionId'>): string {
  const popups = tabs.takePopups(sessionId)
  if (!popups.length) return ''
  const lines = popups.map(
    ({ from, tabId, url }) =>
      `The page in tab ${from} opened ${url} as a popup, which is a new tab of this chat, ${tabId}: \`agent-browser tab ${tabId}\` switches to it.`,
  )
  return `${[...lines, POPUPS_CLOSE].join('\n')}\n`
}

/** Tells the agent if a picture ends before the page does. */
export async function cutScreenshotNote(file: string): Promise<string> {
  const bytes = await readWhole(file).catch(() => undefined)
  const size = bytes && measureImage(bytes)
  if (!size) return ''
  const sides = [size.height >= MAX_SCREENSHOT_PIXELS && 'tall', size.width >= MAX_SCREENSHOT_PIXELS && 'wide'].filter(Boolean)
  if (!sides.length) return ''
  return `The screenshot is ${MAX_SCREENSHOT_PIXELS} pixels ${sides.join(' and ')}, the most one has: anything of the page past that is not in it. For the rest, capture an element lower down (\`screenshot <selector>\`), scroll and capture the viewport, or \`pdf\` the page.\n`
}
