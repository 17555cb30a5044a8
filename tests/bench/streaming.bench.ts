// What a reply that arrives in 200 pieces a second costs the window, compared with a page that only appends the same pieces to a text.
import { setTimeout as wait } from 'node:timers/promises'
import { say } from '../app/chat-app.ts'
import { replyOfDay } from '../app/turns-of-days.ts'
import { wordsOf } from '../provider/reply.ts'
import { openChat, runAppWithChats, TRANSCRIPT } from './app-with-chats.ts'
import { report } from './measure.ts'
import { workOf, type WindowWork } from './watch-window.ts'

const PIECES_A_SECOND = 200
/**
 * The reply is cut to two seconds more than this, 200 * 8 = 1,600 pieces. One second passes before
 * measuring starts and six are measured, which leaves about one second in which pieces still
 * arrive.
 */
const SECONDS = 6
const RUNS = 3
/** Sending and the beginning of a reply have their own benchmarks. */
const UNDER_WAY_MS = 1000
/**
 * This closes each of our replies, so seeing it in the last message means that the whole reply has
 * been shown.
 */
const END = 'Have a good journey.'

const days = (count: number) => Array.from({ length: count }, (_, day) => replyOfDay(day + 1)).join('\n\n')
/** Each piece is a whole word, which is more than a model's piece. */
const pieces = wordsOf(days(100)).slice(0, PIECES_A_SECOND * (SECONDS + 2))

const { end, provider, window } = await runAppWithChats({ 'A short tour': 12 })
await openChat(window, 'A short tour')

async function ours(): Promise<WindowWork> {
  const begun = Promise.withResolvers<void>()
  provider.answer(() => {
    begun.resolve()
    // All the timers start together when the answer is made, so each delay counts from the
    // beginning of the reply and they don't add up. Piece 200 is due after 200 * 1000 / 200 =
    // 1,000 ms.
    return { parts: [...pieces.flatMap((piece, index) => [wait((index * 1000) / PIECES_A_SECOND), piece]), `\n\n${END}`] }
  })
  await window.getByRole('textbox', { name: 'Reply' }).click()
  await say(window, 'Plan all the other days')
  await begun.promise
  await wait(UNDER_WAY_MS)
  const work = await workOf(window, () => wait(SECONDS * 1000))
  await window.locator(`${TRANSCRIPT} > [data-message-scroller-item]`).last().getByText(END).waitFor()
  // The next run types into the same chat, so this one has to be over, not just fully shown.
  await window.getByRole('button', { name: 'Stop', exact: true }).waitFor({ state: 'detached' })
  return work
}

async function floor(): Promise<WindowWork> {
  // This isn't awaited yet, because the text has to grow while workOf measures the window below.
  const written = window.evaluate(
    async ([all, rate]) => {
      const page = document.body.appendChild(document.createElement('div'))
      page.style.cssText =
        'position: fixed; inset: 0; z-index: 1000; overflow: auto; padding: 0 25%; font: 15px/24px system-ui; background: white'
      const began = performance.now()
      for (let next = 0; next < all.length; await new Promise(requestAnimationFrame)) {
        // Pieces are added by elapsed time, not by frame, so a late frame catches up. After 50 ms,
        // due is 10 and pieces 0 to 9 are on the page.
        for (const due = Math.min(all.length, ((performance.now() - began) * rate) / 1000); next < due; next++) {
          // The paragraph is added before the piece, so a piece with a line break begins the new
          // paragraph.
          if (!next || all[next].includes('\n')) page.append(document.createElement('p'))
          page.lastElementChild?.append(all[next])
        }
        page.scrollTop = page.scrollHeight
      }
      // The element covers the whole window, so the chat would stay hidden in the next run if it
      // were left there.
      page.remove()
    },
    [pieces, PIECES_A_SECOND] as const,
  )
  await wait(UNDER_WAY_MS)
  const work = await workOf(window, () => wait(SECONDS * 1000))
  await written
  return work
}

const runs: { ours: WindowWork; floor: WindowWork }[] = []
// The two sides are awaited one after the other, because they share one window and would otherwise
// count each other's work.
for (let run = 0; run < RUNS; run++) runs.push({ ours: await ours(), floor: await floor() })
const both = (what: keyof WindowWork) => ({ ours: runs.map((run) => run.ours[what]), floor: runs.map((run) => run.floor[what]) })
const name = `a reply at ${PIECES_A_SECOND} pieces a second`
report({ name: `${name}, frames kept`, unit: '%', atLeast: 0.9, ...both('framesKept') })
report({ name: `${name}, share of the window’s main thread`, unit: '%', ...both('mainThread') })
report({ name: `${name}, longest frame`, ...both('longestFrame') })
await end()
