// A chat with 5,000 turns in the whole app, compared with a short one: the chat's length must not slow down what the person does.
import { setTimeout as wait } from 'node:timers/promises'
import { openChat, runAppWithChats, TRANSCRIPT } from './app-with-chats.ts'
import { measure } from './measure.ts'
import { timeUntilShown, workOf } from './watch-window.ts'

const LONG = { title: 'A long tour', turns: 5000 }
const SHORT = { title: 'A short tour', turns: 200 }
type Chat = typeof LONG
const FOUND = '[data-slot=find-row] [aria-live]'

const app = await runAppWithChats({ [LONG.title]: LONG.turns, [SHORT.title]: SHORT.turns })
let { window } = app

/** Opens a chat in a window that hasn't loaded any of it. `isFirst` means the first time since the app started. */
async function open({ title, turns }: Chat, { isFirst = false } = {}): Promise<number> {
  const newChat = () => window.getByRole('textbox', { name: 'New chat' }).waitFor()
  await window.getByRole('button', { name: 'New', exact: true }).click()
  await newChat()
  if (isFirst) window = await app.restart()
  else await window.reload()
  await newChat()
  await wait(1500)
  const took = await timeUntilShown(window, { within: TRANSCRIPT, words: `That is all for day ${turns}.` }, () => openChat(window, title))
  await wait(500)
  return took
}

/** Scrolls up for three seconds at 6,000 px a second, through five pages of older turns. */
async function scroll(chat: Chat): Promise<number> {
  await open(chat)
  const session = await window.context().newCDPSession(window)
  const wheel = () =>
    session.send('Input.synthesizeScrollGesture', { x: 800, y: 300, yDistance: 18_000, speed: 6000, gestureSourceType: 'mouse' })
  const { framesKept } = await workOf(window, wheel)
  await session.detach()
  return framesKept
}

async function search(chat: Chat, words: string, found: string): Promise<number> {
  await open(chat)
  await window.keyboard.press('Control+f')
  await window.getByRole('textbox', { name: 'Find in this chat' }).waitFor()
  return timeUntilShown(window, { within: FOUND, words: found }, () => window.keyboard.type(words))
}

async function goToFirstTurn(chat: Chat): Promise<number> {
  await search(chat, 'all for day 1.', '1 further up')
  return timeUntilShown(window, { within: FOUND, words: '1 of 1' }, () => window.keyboard.press('Enter'))
}

const against = (what: string, work: (chat: Chat) => Promise<number>) => ({
  name: `a chat of 5,000 turns, against one of ${SHORT.turns}: ${what}`,
  ours: () => work(LONG),
  floor: () => work(SHORT),
  runs: 3,
})
await measure(against('opened for the first time', (chat) => open(chat, { isFirst: true })))
await measure({ ...against('opened again', open), atMost: 2 })
await measure({ ...against('frames kept while it is scrolled', scroll), unit: '%', atLeast: 0.9 })
await measure({ ...against('searched for what every turn says', (chat) => search(chat, 'that is all', `of ${chat.turns}`)), atMost: 2 })
// All turns on the way are loaded, but none of them is drawn.
await measure({ ...against('from a search to its first turn', goToFirstTurn), atMost: LONG.turns / SHORT.turns })
await app.end()
